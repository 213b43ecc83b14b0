// A template as text: for pages of their own, and for callers who put markup into an element themselves.
import { render } from 'lit-html'

/** Without what the template listens to. What a choice holds is kept. */
export function markupOf(template: unknown) {
  const box = document.createElement('div')
  render(template, box)
  for (const option of box.querySelectorAll('option')) option.toggleAttribute('selected', option.selected)
  return box.innerHTML.replace(/<!--[\s\S]*?-->/g, '')
}
