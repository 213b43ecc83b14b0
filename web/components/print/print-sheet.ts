// Sheets of paper in the place of the page, to look at and to print.
import { html, nothing, render } from 'lit-html'

export interface PrintSheet {
  /** The sheets: `paper(…)`, one or several. */
  sheets: unknown
  /** On the button: "In biên bản". */
  label?: string
  back?: string
  /** "Khổ A4 đứng, 1 trang" */
  note?: string
  /** Paper other than A4, for labels: "100mm 70mm". Browsers do not know A6 by its name. */
  size?: string
  /** Opens the printer's dialog at once. */
  now?: boolean
  closed?: () => void
}

/** Shows the sheets; "Quay lại" and Esc bring the page back as it was. */
export function openPrintSheet({ sheets, label = 'In', back = 'Quay lại', note, size, now, closed }: PrintSheet) {
  const holder = document.createElement('div')
  const others = [...document.querySelectorAll<HTMLElement>('#page, #dialogs')].filter((part) => !part.hidden)
  const before = { top: scrollY, overflow: document.body.style.overflow, focus: document.activeElement as HTMLElement }
  const close = () => {
    document.removeEventListener('keydown', keys, true)
    holder.remove()
    for (const part of others) part.hidden = false
    document.body.style.overflow = before.overflow
    scrollTo(0, before.top)
    before.focus?.focus({ preventScroll: true })
    closed?.()
  }
  const keys = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    close()
  }
  const print = async () => {
    // An empty frame on paper is worse than a moment of waiting.
    await Promise.all([...holder.querySelectorAll('img')].map((image) => image.decode().catch(() => {})))
    window.print()
  }
  render(
    html`<nav class="k-bar align-items-center px-3 py-2 bg-white border-bottom no-print sticky-top" aria-label="In">
        <button type="button" class="btn btn-outline-secondary" @click=${close}>← ${back}</button>
        ${note ? html`<span class="text-secondary">${note}</span>` : nothing}
        <button type="button" class="btn btn-primary k-push" @click=${print}>🖨️ ${label}</button>
      </nav>
      <div class="k-desk">${sheets}</div>`,
    holder,
  )
  if (size) {
    const page = document.createElement('style')
    page.textContent = `@page { size: ${size}; margin: 0; @bottom-right { content: none; } }`
    holder.append(page)
  }
  for (const part of others) part.hidden = true
  document.body.style.overflow = ''
  document.body.append(holder)
  document.addEventListener('keydown', keys, true)
  scrollTo(0, 0)
  holder.querySelector<HTMLElement>('.btn-primary')!.focus()
  if (now) void print()
  return close
}

/** One sheet of A4, standing or lying; a long table breaks by itself and repeats its head. */
export const paperSheet = (content: unknown, { wide = false } = {}) =>
  html`<section class=${wide ? 'k-paper k-wide' : 'k-paper'}>${content}</section>`

/** Who issues the form, and the form's own code: lines from above. */
export const paperHead = (issuer: readonly unknown[], code: readonly unknown[] = []) =>
  html`<header class="d-flex justify-content-between align-items-start">
    <div class="text-center">${lines(issuer)}</div>
    ${code.length ? html`<div class="k-code">${lines(code)}</div>` : nothing}
  </header>`

const lines = (all: readonly unknown[]) => all.map((line, at) => (at ? html`<br />${line}` : line))

/** The row of signatures: `signs([['BÊN GIAO', 'Phan Văn Kiệm'], ['BÊN NHẬN']])` */
export const signatureRow = (
  people: readonly (readonly [role: string, name?: string])[],
  note = '(Ký, ghi rõ họ tên)',
) =>
  html`<footer class="k-signs">
    ${people.map(([role, name]) => html`<div><b>${role}</b><i>${note}</i>${name}</div>`)}
  </footer>`
