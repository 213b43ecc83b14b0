// A kept list with what waits on this device for the network, and anew once that has arrived or was refused.
import { holdsAny, withWaiting } from '#utils/lists/live-list'
import { onChanged } from '#utils/news'

/** `fill` shows the rows as the device has them, `load` as the server has them. */
export function heldRows<Row extends { id: string }>(name: string, fill: () => Promise<void>, load: () => unknown) {
  let holds = false
  onChanged('outbox', ({ arrived, refused }) => {
    if (!holds || arrived + refused === 0) return
    holds = false
    void fill().then(load)
  })
  return (stored: Row[]) => {
    if (!holdsAny()) return [...stored]
    const found = withWaiting(
      stored.map((row) => [`${name}/${row.id}`, row]),
      () => false,
    )
    holds ||= found.some((row, at) => row !== stored[at])
    return found
  }
}
