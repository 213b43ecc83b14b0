// Short messages of the navigation page: one at a time, for so many milliseconds. Its start publishes them: others, also the
// server, load parts of the routing.

const USUAL_MS = 3000
let hiding: ReturnType<typeof setTimeout> | undefined

/** Modules of other pages say a kind instead of a time: it shows for the usual one. */
export function showToast(message: unknown, ms: unknown = USUAL_MS) {
  const toast = typeof document === 'undefined' ? null : document.getElementById('toast')
  if (!toast) return
  toast.textContent = String(message ?? '')
  toast.classList.add('show')
  clearTimeout(hiding)
  hiding = setTimeout(() => toast.classList.remove('show'), typeof ms === 'number' ? ms : USUAL_MS)
}
