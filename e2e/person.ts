// A browser of its own for a person of the sample company, signed in as on a device that they use every day.
import type { Browser } from 'playwright-core'
import { settings } from '#utils/settings'
import { PASSWORD } from './browser'

export interface WindowOptions {
  /** A sample account; null opens the page as a stranger. */
  as?: string | null
  phone?: boolean
}

/** What the browser has stored after this person signed in. */
async function signedIn(url: string, username: string) {
  const email = `${username}@${settings.mailDomain}`
  const address = `${url}/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword`
  const response = await fetch(address, { method: 'POST', body: JSON.stringify({ email, password: PASSWORD }) })
  if (!response.ok) throw new Error(`${username} cannot sign in: ${await response.text()}`)
  const { idToken, refreshToken, localId, displayName } = (await response.json()) as Record<string, string>
  const stsTokenManager = { accessToken: idToken, refreshToken, expirationTime: Date.now() + 3_600_000 }
  const user = {
    uid: localId,
    email,
    displayName,
    emailVerified: false,
    isAnonymous: false,
    providerData: [],
    stsTokenManager,
  }
  return {
    name: 'firebase:authUser:embedded:[DEFAULT]',
    value: JSON.stringify({ ...user, apiKey: 'embedded', appName: '[DEFAULT]' }),
  }
}

/** Else each page would ask for it. */
const agreed = (username: string) => ({ name: `pdpConsent:${username}`, value: settings.policyVersion })

export const storedOf = async (url: string, username: string) => [await signedIn(url, username), agreed(username)]

export async function personsBrowser(browser: Browser, url: string, { as = 'admin', phone = false }: WindowOptions) {
  const context = await browser.newContext({
    baseURL: url,
    locale: 'vi-VN',
    timezoneId: 'Asia/Ho_Chi_Minh',
    viewport: phone ? { width: 360, height: 640 } : { width: 1366, height: 768 },
    reducedMotion: 'reduce', // each frame costs
    hasTouch: phone,
    isMobile: phone,
    storageState: {
      cookies: [],
      origins: as ? [{ origin: url, localStorage: await storedOf(url, as) }] : [],
    },
  })
  context.setDefaultTimeout(60_000) // the machine may be busy
  await context.addInitScript('globalThis.__name = (f) => f') // the compiler's, in functions given to `evaluate`
  return context
}
