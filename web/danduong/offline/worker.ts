// The page's own offline worker, beside the site's: it keeps the page, the garden map and the roads on the device.

export async function registerWorker(): Promise<ServiceWorkerRegistration | null> {
  if (!('serviceWorker' in navigator) || location.protocol === 'file:') return null
  try {
    const registration = await navigator.serviceWorker.register('/sw-danduong.js', { scope: '/app-danduong' })
    console.info('[SW Dẫn đường] phạm vi', registration.scope)
    return registration
  } catch (error) {
    console.warn('[SW Dẫn đường] không đăng ký được:', (error as Error).message)
    return null
  }
}

/** Whether the worker controls the page, at the latest after this time, ms. */
export function waitForWorker(ms: number): Promise<boolean> {
  if (!('serviceWorker' in navigator)) return Promise.resolve(false)
  const { serviceWorker } = navigator
  if (serviceWorker.controller) return Promise.resolve(true)
  return new Promise((done) => {
    const timer = setTimeout(() => done(!!serviceWorker.controller), ms)
    const taken = () => {
      clearTimeout(timer)
      done(true)
    }
    serviceWorker.addEventListener('controllerchange', taken, { once: true })
    void registerWorker()
  })
}
