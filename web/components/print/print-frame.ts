// A whole page of markup, its texts escaped, to the printer without a window of its own: a new window that is opened to
// print can freeze the tab of the page.
import { reasonOf } from '#utils/reason'
import { showAlert } from '#components/dialog'

/** One frame for each id: the next print takes the place of the one before. */
export function printInFrame(id: string, markup: string) {
  document.getElementById(id)?.remove()
  const frame = document.createElement('iframe')
  frame.id = id
  frame.title = 'Bản in'
  frame.style.cssText = 'position:fixed;right:0;bottom:0;width:0;height:0;border:0'
  frame.addEventListener('load', () => {
    try {
      frame.contentWindow!.focus()
      frame.contentWindow!.print()
    } catch (error) {
      void showAlert(`Không in được: ${reasonOf(error)}`)
    }
  })
  frame.srcdoc = markup // before it joins the page: else an empty document is loaded first
  document.body.append(frame)
}
