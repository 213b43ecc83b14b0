// The document's text as it stands on the screen, and marks around passages of it.

interface Piece {
  node: Text
  start: number
}

/** A line break counts as a line feed. Marks do not change the text, only its pieces. */
export function readView(view: Element) {
  const pieces: Piece[] = []
  let text = ''
  const walker = document.createTreeWalker(view, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  for (let node = walker.nextNode(); node; node = walker.nextNode())
    if (node instanceof Text) {
      pieces.push({ node, start: text.length })
      text += node.data
    } else if (node instanceof HTMLBRElement) text += '\n'
  return { text, pieces }
}

/** Marks a passage, piece by piece where it runs over line breaks and citations; answers its first mark. */
export function markPassage(
  view: Element,
  { pos, end }: { pos: number; end: number },
  look: string,
  attributes: Record<string, string> = {},
) {
  let first: HTMLElement | undefined
  for (const { node, start } of readView(view).pieces) {
    const [from, to] = [Math.max(pos - start, 0), Math.min(end - start, node.data.length)]
    if (from >= to || !node.data.slice(from, to).trim()) continue
    const range = document.createRange()
    range.setStart(node, from)
    range.setEnd(node, to)
    const mark = document.createElement('mark')
    mark.className = look
    for (const [name, value] of Object.entries(attributes)) mark.setAttribute(name, value)
    range.surroundContents(mark)
    first ??= mark
  }
  return first
}
