// A whole page of markup, its texts escaped, in a window of its own: straight to the printer, or to be looked at first.

/** The new window; null where the browser refuses it. A button with `data-print` in the page prints it. */
export function openPrintPage(markup: string): Window | null {
  const page = window.open('', '_blank')
  if (!page) return null
  page.document.write(markup)
  page.document.close()
  for (const button of page.document.querySelectorAll('[data-print]'))
    button.addEventListener('click', () => page.print())
  return page
}

/** A window that says what is being made, opened within the click; null where the browser refuses it. */
export function openWaitingPage(text: string): Window | null {
  const page = window.open('', '_blank')
  if (page) page.document.body.textContent = text
  return page
}

/** False where the browser refuses new windows. */
export function printInWindow(markup: string): boolean {
  const page = window.open('', '_blank')
  if (page) printIn(page, markup)
  return !!page
}

/** In a window that is open: the markup takes the place of what it shows. */
export function printIn(page: Window, markup: string) {
  let asked = false
  const print = () => {
    if (asked || page.closed) return
    asked = true
    page.print()
  }
  page.addEventListener('load', () => setTimeout(print, 250))
  page.document.write(markup)
  page.document.close()
  setTimeout(print, 700) // some browsers never say that such a page is loaded
}
