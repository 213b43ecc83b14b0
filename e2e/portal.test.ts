/*
 * Tests the portal at the root address: signing in with consent, the menu of each sample account,
 * what a sign-out removes, account locking and password recovery by mail. Later tests make the
 * network or the device fail, by unanswered requests, refused tokens, full storage or no
 * connection, and expect a usable page. The tests share one backend, so a change to an account
 * lasts beyond its test unless it is undone. A helper opens the portal as a stranger, with its
 * list of pages rewritten on the way to the browser.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { accounts } from '#backend/seed/index'
import type { OutboxMessage } from '#records/outbox'
import { ALL_TOKENS, PUSH_TOKEN } from '#records/push'
import { PASSWORD, useSuite } from './journey'

const suite = useSuite()

/** A phone on which nobody is signed in, with a portal that finds these pages. */
async function portal(pages = 'index') {
  // Another page of the same site comes first, so that the route and the dialog handler are in
  // place before the portal loads.
  const page = await suite.open('/offline', { as: null, phone: true })
  await page.route('/', async (route) => {
    const response = await route.fetch()
    // Swaps the content of the pages tag and leaves the rest of the response as the server sent
    // it. Given 'app-eudr app-itam', the tag lists these two pages.
    const body = (await response.text()).replace(/(name="pages" content=")[^"]+/, `$1${pages}`)
    await route.fulfill({ response, body })
  })
  page.on('dialog', (dialog) => void dialog.accept())
  await page.goto('/')
  return page
}
/**
 * Session storage belongs to one tab and one site, so this has to run in the tab concerned, after
 * it has opened a page of the site.
 */
const noReminder = (page: Page, uid: string) =>
  page.evaluate((key) => sessionStorage.setItem(key, '1'), `kpNhac:${uid}`)

/**
 * Neither ticks the consent nor waits for the outcome; the caller does both where they matter.
 */
async function signIn(page: Page, username: string, password = PASSWORD) {
  await page.locator('#u').fill(username)
  await page.locator('#p').fill(password)
  await page.locator('#btn').click()
}

const everything = 'sanluong sanxuat chatluong eudr nhienlieu hosomuasam itam phanquyen'
/**
 * The order counts as well, because the links are joined into one string before they are compared.
 */
const menus: Record<string, string> = {
  admin: everything,
  giamsat: everything,
  doitruong: 'sanluong nhienlieu',
  sanxuat: 'sanxuat chatluong eudr nhienlieu',
  kiemnghiem: 'sanxuat chatluong nhienlieu itam',
  vanphong: 'sanluong eudr nhienlieu hosomuasam',
  quandoc: 'sanxuat chatluong eudr nhienlieu',
  doitac: 'eudr',
}

// The accounts come from the seed, so a new one there needs its line in the menus above, or its
// comparison with undefined fails.
test.each(Object.keys(accounts))('%s signs in, agrees once and finds the own menu', async (uid) => {
  const { documents } = suite.backend
  // Puts the prefix before each word: 'sanluong sanxuat' becomes 'app-sanluong app-sanxuat'.
  const page = await portal(everything.replace(/\w+/g, 'app-$&'))
  await noReminder(page, uid)
  // Spaces around the name and capital letters must not matter. The first attempt goes without
  // consent and has to end in a request for it.
  await signIn(page, ` ${uid.toUpperCase()} `)
  await expect.poll(() => page.locator('#err').textContent()).toContain('Vui lòng đọc và tích ô')
  await page.locator('#dongy').check()
  await page.locator('#btn').click()
  await page.locator('.k-app').first().waitFor()
  // Cuts off the five characters of '/app-', so '/app-eudr' leaves 'eudr'.
  const links = await page.locator('.k-app').evaluateAll((all) => all.map((one) => one.getAttribute('href')!.slice(5)))
  expect(links.join(' ')).toBe(menus[uid])
  const history = () => documents.list(`pdpConsents/${uid}/history`)
  await expect.poll(() => history().length).toBe(1)
  expect(documents.get(`pdpConsents/${uid}`)).toMatchObject({ action: 'agree', app: 'APK (đăng nhập)' })

  const tokens = `${ALL_TOKENS}/${uid}`
  // Two devices are registered; the sign-out may remove the token of this one and must leave the
  // other.
  documents.set(tokens, { tokens: ['here', 'elsewhere'] })
  await page.evaluate(async (pushToken) => {
    localStorage.setItem('catalog:categoryTeams', '{}')
    // As the laboratory page leaves them.
    localStorage.setItem('labLists', '["qualityEquipment"]')
    localStorage.setItem('qualityEquipment', '[]')
    await new Promise((done) => {
      // The store is created during the upgrade, which comes before success. The connection is
      // closed before the promise resolves, because an open one would block the deletion at
      // sign-out.
      const opening = indexedDB.open('qlclCache', 1)
      opening.onupgradeneeded = () => opening.result.createObjectStore('kv').put('[]', 'qualitySamples')
      opening.onsuccess = () => done(opening.result.close())
    })
    localStorage.setItem(pushToken, 'here')
    // Leaves a mark in session storage, which survives a page load in this tab, while a global
    // variable would not.
    const stopTracking = async () => sessionStorage.setItem('ended', 'track')
    Object.assign(globalThis, { NativeGpsStorage: { stopTracking } })
  }, PUSH_TOKEN)
  await page.locator('#out').click()
  await page.locator('#login').waitFor()
  const left = () =>
    page.evaluate(() =>
      Object.keys(localStorage).filter((key) => /^(catalog|lab|quality|portalMenu|currentUser)/.test(key)),
    )
  expect(await left()).toEqual([])
  const databases = () => page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name))
  await expect.poll(databases).not.toContain('qlclCache')
  expect(await page.evaluate(() => sessionStorage.getItem('ended'))).toBe('track')
  // Auditors and partners write nothing, so no browser of theirs was ever registered.
  if (!['giamsat', 'doitac'].includes(uid)) expect(documents.get(tokens)).toMatchObject({ tokens: ['elsewhere'] })
  await signIn(page, uid)
  await page.locator('#me').waitFor()
  // The sign-in has to be finished before the history is counted, or a second consent could still
  // arrive after the check. This time the box is not ticked, and the history must stay at one
  // entry.
  await expect.poll(() => page.locator('#btn').getAttribute('aria-busy')).toBe('false')
  expect(history()).toHaveLength(1)
})

test('wrong passwords are counted until the account is locked', async () => {
  const page = await portal()
  const error = () => page.locator('#err').textContent()
  await page.locator('#dongy').check()
  // Five wrong passwords: the first four count down from 4 to 1, the fifth locks the account.
  // After that even the right password is refused.
  for (const answer of ['Còn 4 lần', 'Còn 3 lần', 'Còn 2 lần', 'Còn 1 lần', 'Thử lại sau 15 phút']) {
    await signIn(page, 'sanxuat', 'không phải')
    await expect.poll(error).toContain(answer)
  }
  await signIn(page, 'sanxuat')
  await expect.poll(error).toContain('Tài khoản đang bị khóa')
  // Lifts the lock, which would otherwise stay in the backend that the tests share.
  await suite.backend.identity.updateUser('sanxuat', { lockedUntil: 0 })
})

test('typed text outlives a colleague’s sign-in in another tab, and is never stored in his name', async () => {
  const { documents } = suite.backend
  const page = await suite.open('/app-kiemsoatvanban?tab=database', { as: 'vanphong' })
  let hasHeard = false
  page.on('dialog', (dialog) => {
    hasHeard = true // it would leave, and stays where the text is
    void dialog.dismiss()
  })
  await page.getByRole('button', { name: 'Thêm văn bản' }).click()
  await page.locator('#ldNumber').fill('7/2026/QĐ-X')
  await page.locator('#ldTitle').fill('Quy chế')
  const save = () => page.getByRole('button', { name: 'Lưu văn bản' }).click()
  const stored = () => documents.list('legal_documents', { where: [['number', '==', '7/2026/QĐ-X']] })

  const other = await page.context().newPage()
  other.on('dialog', (dialog) => void dialog.accept())
  await other.goto('/offline')
  // Both names are set in advance, as this tab will be used by both people in turn.
  for (const uid of ['vanphong', 'kiemnghiem']) await noReminder(other, uid)
  await other.goto('/')
  // The stranger comes first and the author second, so the same unsaved text meets a refusal and
  // then a successful save.
  for (const uid of ['kiemnghiem', 'vanphong']) {
    await other.locator('#out').click()
    await other.locator('#dongy').check()
    await signIn(other, uid)
    await other.locator('#me').waitFor()
    await expect.poll(() => hasHeard).toBe(true)
    // Each poll presses save again while the form is open, so it acts as well as checks; the
    // interval of a second gives each press time to work. An empty dialog area means that the form
    // has closed.
    const said = async () => {
      if (await page.getByRole('button', { name: 'Lưu văn bản' }).isVisible()) await save()
      return page.locator('#dialogs').textContent()
    }
    if (uid === 'kiemnghiem') await expect.poll(said, { interval: 1000 }).toContain('Người khác vừa đăng nhập')
    else await expect.poll(said, { interval: 1000 }).toBe('')
    // Nothing may be stored while the colleague is signed in. After the author's return there is
    // exactly one document, in the author's name, despite the repeated presses.
    expect(stored().map(({ data }) => data.createdBy)).toEqual(uid === 'vanphong' ? [uid] : [])
  }
})

test('who forgot the password gets back in with a code by mail', async () => {
  const { documents } = suite.backend
  // Waits for exactly one letter whose title contains the given words, then takes the first six
  // digits in a row from its text.
  const code = async (about: string) => {
    const letters = () => documents.list<OutboxMessage>('outbox').filter(({ data }) => data.title.includes(about))
    await expect.poll(() => letters().length).toBe(1)
    return /\d{6}/.exec(letters()[0]!.data.text)![0]
  }
  const page = await portal()
  // The exact name keeps 'Gửi mã' apart from 'Gửi mã xác minh', which begins with the same words.
  const press = (label: string) => page.locator('#dialogs').getByRole('button', { name: label, exact: true }).click()
  const problem = () => page.locator('#dialogs [role=alert]').textContent()

  await page.locator('#dongy').check()
  await signIn(page, 'vanphong')
  await page.getByText('Email khôi phục tài khoản', { exact: true }).first().click()
  await page.locator('#kpEmail').fill('van@thu')
  await press('Gửi mã xác minh')
  await expect.poll(problem).toBe('Nhập email hợp lệ.')
  await page.locator('#kpEmail').fill('van@thu.example')
  await page.locator('#kpMatKhau').fill(PASSWORD)
  await press('Gửi mã xác minh')
  await page.locator('#kpMa').fill(await code('xác minh'))
  await press('Xác nhận')
  await press('Xong')
  await page.locator('#out').click()

  const askForCode = async () => {
    await page.locator('#quenMk').click()
    await page.locator('#kpTen').fill('vanphong@DORVAN.example')
    await press('Gửi mã')
  }
  await askForCode()
  const sent = await code('đặt lại')
  await page.reload() // a weak phone begins the page anew after a look into the letters
  // The code is asked for a second time, yet the one from the first letter is entered below and
  // must still be accepted.
  await askForCode()
  await page.locator('#kpMa').fill(sent)
  await page.locator('#kpMoi').fill('mật khẩu mới')
  await page.locator('#kpLai').fill('mật khẩu khác')
  await press('Đặt lại mật khẩu')
  await expect.poll(problem).toBe('Hai lần nhập mật khẩu không khớp.')
  await page.keyboard.press('Escape') // does not lose the code
  await page.locator('#kpLai').fill('mật khẩu mới')
  await press('Đặt lại mật khẩu')
  await press('Đăng nhập')
  // The account was named by its mail address, and the form now holds the user name. The password
  // is typed without a click, so its field must already have the focus.
  expect(await page.locator('#u').inputValue()).toBe('vanphong')
  await page.keyboard.type('mật khẩu mới')
  await page.keyboard.press('Enter')
  await page.locator('#me').waitFor()
})

test('a network that takes questions and never answers does not keep the known person from the menu', async () => {
  const page = await suite.open('/offline', { as: 'doitruong', phone: true })
  // The handler neither answers nor passes the request on, so it stays pending for as long as the
  // page waits.
  await page.route(/accounts:lookup|v1\/token/, () => {})
  await page.goto('/')
  await page.locator('#me', { hasText: accounts.doitruong!.hoTen }).waitFor({ timeout: 20_000 }) // the SDK waits for 30
})

test('a page begins with the person whom the device knows, and sends away whose account the server has no more', async () => {
  const page = await suite.open('/app-vpp', { as: 'kiemnghiem' })
  await page.locator('main').first().waitFor()
  // The former route is removed first, so that one answer at a time is in force.
  const answerWith = async (message: string) => {
    await page.unroute(/accounts:lookup/)
    await page.route(/accounts:lookup/, (route) =>
      route.fulfill({ status: 400, json: { error: { code: 400, message } } }),
    )
  }
  // The device's clock went back: it takes an old sign-in for valid, and only has to renew it.
  await answerWith('TOKEN_EXPIRED')
  // Listening starts before the reload, since the renewal may happen while the page is still
  // loading.
  const renewed = page.waitForResponse(/\/v1\/token/)
  await page.reload()
  await renewed
  await page.locator('main').first().waitFor()
  await answerWith('USER_NOT_FOUND')
  await page.reload()
  await page.locator('#u').waitFor()
  await page.getByText('Phiên đăng nhập trên máy này đã kết thúc').waitFor()
  const databases = () => page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name))
  await expect.poll(databases).not.toContain('firestore/kiemnghiem/suite/main')
})

test('on a device without any room the menu opens once the person has loaded the page again, as it asks for', async () => {
  const page = await suite.open('/', { as: 'doitruong', phone: true })
  await page.locator('.k-app, .k-state').first().waitFor()
  await page.evaluate(() => {
    // Fills the storage to the last character. A piece that fits is stored again under a new key,
    // as the length has grown; one that does not fit is halved, from 1,048,576 characters down to
    // 1. When even a single character fails, the size becomes 0.5 and the loop ends.
    for (let size = 2 ** 20; size >= 1;)
      try {
        localStorage.setItem(`photo${localStorage.length}`, 'x'.repeat(size))
      } catch {
        size /= 2
      }
  })
  await page.reload()
  await page.locator('#documentsLost button').click()
  await page.locator('.k-app, .k-state').first().waitFor()
})

test('without a network the menu opens, and other pages say what is wrong', async () => {
  const page = await suite.open('/', { as: 'doitruong', phone: true })
  await page.evaluate(async () => {
    // Going offline earlier could leave the reload without an active worker to answer it.
    await navigator.serviceWorker.ready
  })
  await page.locator('.k-app, .k-state').first().waitFor()
  await page.context().setOffline(true)
  await page.reload()
  await page.locator('#me', { hasText: accounts.doitruong!.hoTen }).waitFor()
  await page.locator('.k-app, .k-state').first().waitFor()

  await page.goto('/never-opened')
  // The first press comes while the device is still offline and has to explain that; the second,
  // after the connection is back, must lead to the menu.
  await page.locator('#retry').click()
  await page.getByText('Vẫn chưa có kết nối.').waitFor()
  await page.context().setOffline(false)
  await page.locator('#retry').click()
  await page.locator('#me').waitFor()
})
