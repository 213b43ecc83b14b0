// Reloading, closing the tab and Back drop what is typed and not saved: the browser asks first, where a screen says so.
export const unsavedChecks = new Set<() => boolean>()

export const isUnsaved = () => [...unsavedChecks].some((holds) => holds())
const ask = (event: Event) => {
  if (isUnsaved()) event.preventDefault()
}

/** `holds`: whether something would be lost now. */
export function askBeforeLeaving(holds: () => boolean) {
  unsavedChecks.add(holds)
  globalThis.addEventListener?.('beforeunload', ask)
}
