// On phones and tablets the system's keyboard covers the lower half of the page: the field that has the focus comes back
// into view.
const others = /^(checkbox|radio|hidden|button|submit|reset|file|image|color|range)$/
const MARGIN_PX = 8

let planned: ReturnType<typeof setTimeout> | undefined
function check() {
  const field = document.activeElement
  const view = window.visualViewport
  if (!view || !field?.matches('input, textarea, select') || others.test((field as HTMLInputElement).type)) return
  const { top, bottom } = field.getBoundingClientRect()
  if (bottom > view.offsetTop + view.height - MARGIN_PX || top < view.offsetTop + MARGIN_PX)
    field.scrollIntoView({ block: 'center', behavior: 'smooth' })
}
const after = (ms: number) => () => {
  clearTimeout(planned)
  planned = setTimeout(check, ms)
}

let started = false
export function keepInView() {
  if (started || !window.visualViewport) return
  started = true
  document.addEventListener('focusin', after(300))
  window.visualViewport.addEventListener('resize', after(150))
  window.visualViewport.addEventListener('scroll', after(300))
}
