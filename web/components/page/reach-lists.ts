// A list that is cut off moves with the arrow keys, too: where nothing in it takes the focus, it does so itself.
import { whenIdle } from '#utils/page/idle'

let looking = false
export function reachLists() {
  if (looking) return
  looking = true
  void whenIdle(2000).then(() => {
    looking = false
    const lists = globalThis.document?.querySelectorAll<HTMLElement>(':is(.k-scroll, .k-line):not([tabindex])') ?? []
    for (const list of lists)
      if (
        !list.closest('[hidden]') &&
        (list.scrollHeight > list.clientHeight + 1 || list.scrollWidth > list.clientWidth + 1)
      )
        list.tabIndex = 0
  })
}
