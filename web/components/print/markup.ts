// A template as text: for pages of their own, and for callers who put markup into an element themselves.
import { render } from 'lit-html'
import { onPaper } from './paper'

/** Without what the template listens to. What a choice holds is kept, and nobody scrolls here: lists stand whole. */
export function markupOf(template: unknown) {
  const box = document.createElement('div')
  const before = onPaper.matches
  onPaper.matches = true
  try {
    render(template, box)
  } finally {
    onPaper.matches = before
  }
  for (const option of box.querySelectorAll('option')) option.toggleAttribute('selected', option.selected)
  return box.innerHTML.replace(/<!--[\s\S]*?-->/g, '')
}
