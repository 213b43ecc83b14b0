// One handler for each kind of event on the whole page. Modules name the elements that they serve, so that screens can
// be drawn anew at any time: `on('click', '#btnXoaGoi', () => xoaGoi())`, `on('change', '[data-k]', take)`.

type Kind = 'click' | 'input' | 'change' | 'dragover' | 'dragleave' | 'drop'
type Handler<Found extends HTMLElement> = (element: Found, event: Event) => unknown

const served: Partial<Record<Kind, { selector: string; run: Handler<never> }[]>> = {}

export function on<Found extends HTMLElement = HTMLElement>(kind: Kind, selector: string, run: Handler<Found>) {
  served[kind] ??= listen(kind)
  served[kind].push({ selector, run })
}

function listen(kind: Kind) {
  document.addEventListener(kind, (event) => {
    // The innermost element that somebody serves: a ✕ in a card does not open the card.
    for (let at = event.target as HTMLElement | null; at; at = at.parentElement) {
      const element = at
      const found = served[kind]!.filter(({ selector }) => element.matches(selector))
      for (const { run } of found) run(element as never, event)
      if (found.length) return
    }
  })
  return []
}

/** Somebody serves this element: screens leave out the buttons of modules that the page does not load. */
export const hasHandler = (selector: string) =>
  Object.values(served).some((all) => all.some((one) => one.selector.split(/,\s*/).includes(selector)))
