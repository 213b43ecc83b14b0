// The small Markdown in which the AI answers, as markup.
import { escapeHtml } from '#utils/html'

const inline = (text: string) =>
  text.replace(/\*\*(.+?)\*\*/g, '<strong>$1</strong>').replace(/`(.+?)`/g, '<code>$1</code>')

/** Nothing in the text takes effect as markup. */
export function renderMarkdown(text: string): string {
  const pieces: string[] = []
  let inList = false
  const list = (open: boolean) => {
    if (open !== inList) pieces.push(open ? '<ul>' : '</ul>')
    inList = open
  }
  for (const line of text.split(/\r?\n/).map((one) => inline(escapeHtml(one.trim())))) {
    const [, mark, rest] = /^(##|###|-|\*) (.*)$/.exec(line) ?? []
    list(mark === '-' || mark === '*')
    if (inList) pieces.push(`<li>${rest}</li>`)
    else if (mark) pieces.push(mark === '##' ? `<h4>${rest}</h4>` : `<h5>${rest}</h5>`)
    else if (line) pieces.push(`<p>${line}</p>`)
  }
  list(false)
  return pieces.join('')
}
