// A whole page of markup, its texts escaped, in a window of its own that goes straight to the printer.

/** False where the browser refuses new windows. */
export function printInWindow(markup: string): boolean {
  const page = window.open('', '_blank')
  if (!page) return false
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
  return true
}
