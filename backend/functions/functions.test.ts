/*
 * Calls the server's functions as the pages do, through the SDK or by plain requests, and checks
 * answers, refusals and what is left in the stores. Each test starts a backend of its own with
 * `withBackend`, which takes the first documents and, as `as`, the person who calls; `as: null` is
 * nobody. Three small functions registered here show the ways of the registry itself: refusals,
 * streams and repeated calls. Within a test the steps build on each other, so their order matters:
 * codes, locks and signing jobs made by one step are used by the next.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { signInWithEmailAndPassword } from 'firebase/auth'
import { expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import type { OutboxMessage } from '#records/outbox'
import { db, doc, updateDoc } from '#utils/db'
import { askAi } from '#utils/server/ai-gateway'
import { auth } from '#utils/server/backend'
import { callFunction, fetchFunction, postFunction } from '#utils/server/functions'
import { callable, FunctionError, plainRequest, sendEvents, staffOnly } from './registry'

// Echoes the caller and the data. `refuse` throws the error that is meant for people, `crash` a
// plain one, whose message has to stay on the server.
callable('tryCallable', staffOnly, ({ data, caller }) => {
  if (data.refuse) throw new FunctionError('FAILED_PRECONDITION', 'not now', { retry: 3 })
  if (data.crash) throw new Error('a secret of the server')
  return { uid: caller.uid, data }
})
// The line breaks inside `chu` are there because a bare blank line would end an event early. The
// pause lets the two events leave apart from each other.
plainRequest('tryEvents', staffOnly, async (call) => {
  const send = sendEvents(call)
  send({ loai: 'chu', chu: 'Mủ\n\n' })
  await new Promise((done) => setTimeout(done, 5))
  send({ loai: 'xong' })
})

/**
 * Lives as long as this module and no new backend resets it. Its value tells how often the
 * function really ran, which a repeated answer alone would not show.
 */
let done = 0
callable('tryCounting', staffOnly, () => ({ done: ++done }))

/**
 * Gives the HTTP status and the fields of the body as one object, so refusals can be matched
 * without a rejected promise. A `status` in the body would replace that of the response.
 */
const post = async (name: string, body: object): Promise<Record<string, unknown>> => {
  const response = await fetchFunction(name, { method: 'POST', body: JSON.stringify(body) })
  return { status: response.status, ...((await response.json()) as Record<string, unknown>) }
}
const silence = () => vi.spyOn(console, 'error').mockImplementation(() => {})

test('the SDK calls a function and reads its refusals; only errors meant for people get out', async () => {
  silence()
  await withBackend()
  expect(await callFunction('tryCallable', { lô: 'Đ-1' })).toEqual({ uid: 'tester', data: { lô: 'Đ-1' } })
  // The same function has to answer under another region too.
  expect(await callFunction('tryCallable', undefined, 'us-central1')).toMatchObject({ uid: 'tester' })
  await expect(callFunction('tryCallable', { refuse: true })).rejects.toMatchObject({
    code: 'functions/failed-precondition',
    message: 'not now',
    details: { retry: 3 },
  })
  await expect(callFunction('tryCallable', { crash: true })).rejects.toMatchObject({
    code: 'functions/internal',
    message: expect.not.stringContaining('secret'),
  })
  await expect(callFunction('noSuchFunction')).rejects.toMatchObject({ code: 'functions/not-found' })
  // Each event is `data: `, the JSON and a blank line; the breaks within the text arrive escaped.
  expect(await (await fetchFunction('tryEvents')).text()).toBe(
    'data: {"loai":"chu","chu":"Mủ\\n\\n"}\n\ndata: {"loai":"xong"}\n\n',
  )

  const { url } = await withBackend({}, { as: null })
  // 1 << 20 bytes are 1 MiB. Were the connection cut while the body is still being sent, `fetch`
  // would reject instead of giving a status.
  const large = { method: 'POST', body: new Uint8Array(1 << 20) }
  for (let n = 0; n < 4; n++)
    // each gets its answer, not a broken connection
    expect((await fetch(`${url}/suite/asia-southeast1/itamReport`, large)).status).toBe(400)
  await expect(callFunction('tryCallable')).rejects.toMatchObject({ code: 'functions/unauthenticated' })
})

test('a call whose answer got lost is done once, also when somebody presses again', async () => {
  await withBackend()
  // Kept before it is stubbed, as `lose` needs the real one.
  const { fetch } = globalThis
  // Lets the request reach the server and run there, then drops the true answer and gives
  // `answer()` in its place: once a network error, once the page of a gateway.
  const lose = (answer: () => Promise<Response>) =>
    vi.stubGlobal('fetch', async (...args: Parameters<typeof fetch>) => {
      await fetch(...args)
      return answer()
    })
  const noAnswer = 'Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.'
  lose(() => Promise.reject(new TypeError('Failed to fetch')))
  await expect(callFunction('tryCounting', { n: 1 })).rejects.toThrow(noAnswer)
  lose(() => Promise.resolve(new Response('<h1>502 Bad Gateway</h1>', { status: 502 })))
  await expect(callFunction('tryCounting', { n: 1 })).rejects.toThrow(noAnswer)
  vi.unstubAllGlobals()
  // The two lost calls were one run, so the first `{ n: 1 }` here still gets its answer, 1. That
  // answer arrived, so the next `{ n: 1 }` is a new wish and gives 2, and `{ n: 2 }` gives 3.
  const answers = [{ n: 1 }, { n: 1 }, { n: 2 }].map((data) => () => callFunction('tryCounting', data))
  for (const [at, call] of answers.entries()) expect(await call()).toEqual({ done: at + 1 })

  // Another one, of whatever size, is no second press; and it may have undone the first, which is then done anew.
  const [given, takenBack] = ['a', 'b'].map((letter) => ({ n: letter.repeat(100_000) }))
  lose(() => Promise.reject(new TypeError('Failed to fetch')))
  await expect(callFunction('tryCounting', given)).rejects.toThrow(noAnswer)
  vi.unstubAllGlobals()
  // The lost call was run 4 and this one is run 5. After it, the same data as in the lost call
  // must run again and give 6, not the 4 that was kept for it.
  expect(await callFunction('tryCounting', takenBack)).toEqual({ done: 5 })
  expect(await callFunction('tryCounting', given)).toEqual({ done: 6 })
})

test('rights and role definitions as the pages read them', async () => {
  const appRolesCache = { itam: { roles: ['keeper'] } }
  await withBackend(
    {
      'roleDefinitions/itam_keeper': { appId: 'itam', roleId: 'keeper' },
      'roleDefinitions/vpp_clerk': { appId: 'vpp', roleId: 'clerk' },
    },
    { as: { uid: 'lan', role: 'user', appRolesCache } },
  )
  // `role.itam.keeper` comes from the roles in the person's record; `arrayContaining` leaves room
  // for further rights.
  expect(await postFunction('getUserRolesHttp')).toEqual({
    userId: 'lan',
    globalRole: 'user',
    appRolesCache,
    userRoles: [],
    rights: expect.arrayContaining(['staff', 'role.itam.keeper']),
    awaitsPassword: false,
  })
  const keeper = { id: 'itam_keeper', appId: 'itam', roleId: 'keeper' }
  expect(await postFunction('getRoleDefinitionsHttp', { appId: 'itam' })).toEqual({
    roleDefinitions: [keeper],
    groupedByApp: { itam: [keeper] },
  })
  // An empty `appId` does not filter: the definitions of the other application come as well.
  expect(await postFunction('getRoleDefinitionsHttp', { appId: '' })).toMatchObject({
    groupedByApp: { vpp: [{ id: 'vpp_clerk' }] },
  })
})

test('an account that anybody can make learns no roles, and an id that is none is a wrong input', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  await withBackend({ 'roleDefinitions/itam_keeper': { appId: 'itam' } }, { as: { uid: 'x', status: 'resigned' } })
  // The status `resigned` is enough for the refusal, although the caller is signed in.
  expect(await post('getRoleDefinitionsHttp', {})).toMatchObject({ status: 403 })
  await withBackend()
  // Neither name has the slash that `driverOf` looks for, and the answer wanted is a wrong input,
  // not its NOT_FOUND.
  for (const email of ['..', '__proto__'])
    await expect(callFunction('gnxXoaTaiXe', { email })).rejects.toMatchObject({ code: 'functions/invalid-argument' })
})

test('five wrong passwords lock an account, also side by side; names without an account look the same', async () => {
  const { identity } = await withBackend({}, { as: null })
  const email = 'minh@dorvan.example'
  await identity.createUser({ uid: 'minh', email, password: 'rubber-tree' })
  const report = (password: string, username = 'minh') => post('trackFailedLoginHttp', { username, password })
  expect(await report('wrong')).toMatchObject({ locked: false, remaining: 4 })
  // The right password also ends the count of wrong ones, which the numbers below rely on.
  expect(await report('rubber-tree')).toMatchObject({ locked: false })
  expect(identity.getUser('minh')?.lockedUntil).toBe(0)
  // Nine at once, counted from zero: the first four are only wrong, the fifth to the ninth find
  // the account locked, which makes five. Had the earlier wrong one still counted there would be
  // six; if calls side by side overwrote each other's count, fewer.
  const many = await Promise.all(Array.from({ length: 9 }, () => report('wrong')))
  expect(many.filter(({ locked }) => locked)).toHaveLength(5)
  // While the lock lasts, even the right password does not open it.
  expect(await report('rubber-tree')).toMatchObject({ locked: true, remainingMinutes: 15 })
  // A name without an account has to lock after as many attempts and with the same answer, or the
  // difference would tell which names exist.
  for (let n = 0; n < 5; n++) await report('wrong', 'nobody')
  expect(await report('wrong', 'nobody')).toMatchObject({ locked: true, remainingMinutes: 15 })
  await identity.updateUser('minh', { disabled: true })
  expect(await report('wrong')).toMatchObject({ locked: true, permanent: true })
})

test('a forgotten password: an address is confirmed, then a code sets a new one, once', async () => {
  const backend = await withBackend({}, { as: { uid: 'hoa' } })
  const { identity, documents } = backend
  await identity.updateUser('hoa', { email: 'hoa@dorvan.example', password: 'the first one', passwordBy: 'boss' })
  // This change names no `passwordBy`, unlike the one before and the one at the end of the test,
  // after which no code is sent. The first password comes back below as one that was already used.
  await identity.updateUser('hoa', { password: 'a test password' })
  await signInWithEmailAndPassword(auth, 'hoa@dorvan.example', 'a test password')
  const sent = () => documents.list<OutboxMessage>('outbox', { orderBy: 'at' }).map(({ data }) => data)
  // Takes the six digits that stand alone in a message, with the first address; messages without
  // such a number drop out.
  const codes = () =>
    sent().flatMap(({ to, text }) => {
      const [code] = /\b\d{6}\b/.exec(text) ?? []
      return code ? { to: to[0], code } : []
    })
  // Only the push messages, as "uid: title".
  const told = () => sent().flatMap(({ kind, to, title }) => (kind === 'push' ? `${to.join()}: ${title}` : []))
  const ask = (buoc: string, more: object = {}) => post('khoiPhucTaiKhoan', { buoc, ...more })

  expect(await ask('trang-thai')).toMatchObject({ ok: true, coEmail: false })
  // An argument left `undefined` keeps its default, so each call below changes just one thing: no
  // password, a wrong one, the right one, then another address too soon.
  const claim = (matKhau = 'a test password', email = 'hoa.rieng@mail.test') =>
    ask('gui-ma-xac-minh', { email, sdt: '', matKhau })
  expect(await claim('')).toMatchObject({ ok: false, status: 400 })
  expect(await claim('borrowed')).toMatchObject({ ok: false, status: 403 })
  expect(await claim()).toMatchObject({ ok: true, emailChe: 'ho***@mail.test' })
  expect(await claim(undefined, 'another@mail.test')).toMatchObject({ ok: false, status: 429 })
  expect(await claim()).toMatchObject({ ok: true }) // the page began anew: the code that left is still good
  expect(codes()).toHaveLength(1)
  const { code, to } = codes()[0]!
  expect(to).toBe('hoa.rieng@mail.test')
  // Certain to be wrong, even when the real code happens to be 111111.
  const other = code === '111111' ? '222222' : '111111'
  expect(await ask('xac-minh', { ma: other })).toMatchObject({ ok: false, error: 'Mã không đúng hoặc đã hết hạn.' })
  expect(await ask('trang-thai')).toMatchObject({ coEmail: false })
  expect(await ask('xac-minh', { ma: code })).toMatchObject({ ok: true })
  expect(await ask('trang-thai')).toMatchObject({ coEmail: true })
  expect(told()).toEqual(['hoa: Email khôi phục đã thay đổi'])

  // Moves the clock past the wait between two codes; the later requests do the same. Without fake
  // timers only the date is changed, so `expect.poll` below still runs on real time.
  vi.setSystemTime(Date.now() + 61_000)
  const known = await ask('quen-mk-gui', { tenDangNhap: 'HOA' })
  // Equal in status and body, so the answer does not tell whether the account exists. The count of
  // two codes below shows that only the real account was sent one.
  expect(await ask('quen-mk-gui', { tenDangNhap: 'nobody' })).toEqual(known)
  await expect.poll(codes).toHaveLength(2)
  const reset = codes()[1]!.code
  const set = (ma: string, matKhauMoi = 'a new password', tenDangNhap = 'hoa') =>
    ask('quen-mk-dat', { ma, matKhauMoi, tenDangNhap })
  // None of these four refusals, too short, too common, another name, used before, may spend the
  // code: it is still good for the step after them.
  expect(await set(reset, 'short')).toMatchObject({ ok: false })
  expect(await set(reset, 'matkhau123')).toMatchObject({ ok: false })
  expect(await set(reset, undefined, 'nobody')).toMatchObject({ ok: false })
  expect(await set(reset, 'the first one')).toMatchObject({ error: expect.stringMatching('đã dùng rồi') as string })
  const token = identity.tokenFor('hoa')
  // Both carry the right code at the same moment, and exactly one may win. A code that was checked
  // first and crossed out only later would let both through.
  const twice = await Promise.all([set(reset), set(reset)])
  expect(twice.filter(({ ok }) => ok)).toHaveLength(1)
  expect(identity.verify(token)).toBeNull() // signed out everywhere
  expect(await identity.checkPassword('hoa@dorvan.example', 'a new password')).toBeTruthy()
  // The code must not be readable in the record that is kept to check it.
  expect(JSON.stringify(documents.list('accountRecovery'))).not.toContain(reset)
  // One message for the new address, one for the new password.
  expect(told()).toHaveLength(2)

  vi.setSystemTime(Date.now() + 61_000)
  await ask('quen-mk-gui', { tenDangNhap: 'hoa' })
  await expect.poll(codes).toHaveLength(3)
  const late = codes()[2]!.code
  for (let n = 0; n < 5; n++) await set(late === '111111' ? '222222' : '111111')
  expect(await set(late)).toMatchObject({ ok: false }) // guessed too often

  // The administration took the account out of wrong hands: no code goes to their address any more.
  await identity.updateUser('hoa', { password: 'from the office', passwordBy: 'boss' })
  vi.setSystemTime(Date.now() + 61_000)
  await ask('quen-mk-gui', { tenDangNhap: 'hoa' })
  // The whole record is gone, not only its code.
  expect(documents.list('accountRecovery')).toEqual([])
  // Gives the real date back to the tests that follow.
  vi.useRealTimers()
})

test('each choice about the position is a record of its own, confirmed with the password', async () => {
  const { live } = await withBackend({}, { as: { uid: 'guard' } })
  const ask = <T>(thaoTac: string, more: object = {}) => callFunction<T>('camKetViTri', { thaoTac, ...more })
  interface State {
    hienTai: { luaChon: string; hopLe: boolean } | null
    noiDung: { phienBan: string }
  }
  const { hienTai, noiDung } = await ask<State>('trangThai')
  expect(hienTai).toBeNull()
  // A choice names the version of the text that was read; an old version is refused even with the
  // right password.
  const choose = (luaChon: string, matKhau = 'a test password', phienBan = noiDung.phienBan) =>
    ask<object>('ghiNhan', { luaChon, matKhau, phienBan, yKien: 'Tôi đã đọc' })
  await expect(choose('agree', 'wrong')).rejects.toMatchObject({ code: 'functions/permission-denied' })
  await expect(choose('agree', undefined, 'old')).rejects.toMatchObject({ code: 'functions/failed-precondition' })
  expect(await choose('agree')).toEqual(await choose('agree')) // the first answer got lost
  // A place from before the withdrawal. `toEqual` below is strict, so both coordinates have to be
  // gone and not merely the state changed.
  live.set('security_gps/guard', { source: 'native', trackingState: 'tracking', latitude: 11, longitude: 106 })
  const last = await choose('withdraw')
  // A place that his telephone sends after the end of the shift is refused.
  expect(live.get('security_gps/guard')).toEqual({
    source: 'native',
    trackingState: 'offduty',
    offDutyAt: expect.any(Number),
  })
  expect((await ask<State>('trangThai')).hienTai).toEqual(last)
  expect(last).toMatchObject({ luaChon: 'withdraw', hopLe: true, hash: expect.stringMatching(/^[0-9a-f]{64}$/) })
  const { banGhi } = await ask<{ banGhi: { luaChon: string }[] }>('banSao')
  // Newest first, and only two records for three accepted calls: the repeated `agree` got the
  // first one's record back.
  expect(banGhi.map(({ luaChon }) => luaChon)).toEqual(['withdraw', 'agree'])
})

test('the AI answers by the script of the application; strangers get none', async () => {
  await withBackend()
  // Answers for this one application. When the script gives `undefined`, as it does without a
  // text, the call fails as if no AI service were connected.
  const stop = scriptAnswers('tryApp', ({ text }) => (text ? `{"đọc":"${text}"}` : undefined))
  expect(await askAi({ app: 'tryApp', text: 'hồ sơ' })).toMatchObject({ text: '{"đọc":"hồ sơ"}', finishReason: 'STOP' })
  await expect(askAi({ app: 'tryApp' })).rejects.toThrow('chưa nối với dịch vụ AI')
  await withBackend({}, { as: { uid: 'stranger', status: 'resigned' } })
  // The script is still in place, so it is the missing right that refuses here.
  await expect(askAi({ app: 'tryApp', text: 'hồ sơ' })).rejects.toThrow('chưa được cấp quyền')
  stop()
})

/**
 * The picture put into the signature box; the search for `/Image` in the signed page depends on
 * it.
 */
const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('signing: the PDF goes up, is signed where the boxes stand, and comes back', async () => {
  // `appConfig/kySoThu` steers the trial signing: how long it takes and how it ends. With
  // `pending` the job stays open until the setting is changed further down.
  const { documents, files } = await withBackend({ 'appConfig/kySoThu': { seconds: 0, outcome: 'pending' } })
  const empty = await PDFDocument.create()
  empty.addPage()
  const { uploadUrl, uploadId, requiredHeaders } = (await post('openApiUploadInit', {})) as unknown as {
    uploadUrl: string
    uploadId: string
    requiredHeaders: Record<string, string>
  }
  // Longer than what strangers may send.
  const pdf = Buffer.concat([Buffer.from(await empty.save()), Buffer.alloc(200_000, ' ')])
  expect((await fetch(uploadUrl, { method: 'PUT', headers: requiredHeaders, body: pdf })).ok).toBe(true)
  const box = { pageNumber: 1, x: 100, y: 50, widthPt: 150, heightPt: 50, imageBase64: dot }
  const request = { signMethod: 'external_auth', phoneNumber: '0900', email: 'a@b.test', signatureImages: [box] }
  // One field holds two numbers in different spellings, so a comparison of the whole text would
  // miss both.
  documents.set('categoryPersonnel/head', {
    hoTen: 'Trưởng phòng',
    username: 'head',
    phone: '+84 912 000 111 / 0283 555 111',
    status: 'active',
  })
  const ofHead = await post('openApiSign', { ...request, uploadId, phoneNumber: '0912000111' })
  expect(ofHead, 'his telephone would ring, and he would sign').toMatchObject({ status: 403 })
  documents.set('categoryPersonnel/head/private/info', { cccd: '079085000000' })
  // The same person in other spellings: 0084912000111 and +84 (0) 912 000 111 are both 0912000111
  // once the country's prefix is read as 0. Blanks in the identity number, a list in place of a
  // text or an own number beside it must not hide him.
  const ofHis: object[] = [
    { phoneNumber: '0084912000111' },
    { phoneNumber: '0900 / +84 (0) 912 000 111' },
    { soCccd: '0790 8500 0000' },
    { soCccd: ['079085000000'] },
  ]
  for (const his of ofHis) {
    const besideOwn = { ...request, uploadId, email: 'tester@test.example', ...his }
    expect(await post('openApiSign', besideOwn), 'the same beside an own address').toMatchObject({ status: 403 })
  }
  const { jobId } = await post('openApiSign', { ...request, uploadId })
  // Asks about the first job unless another id is given.
  const status = async (id = jobId) => (await fetchFunction(`openApiSignStatus?jobId=${String(id)}`)).json()
  expect(await status()).toEqual({ status: 'pending' })
  // Without an `outcome` the waiting job is signed at the next question.
  documents.set('appConfig/kySoThu', { seconds: 0 })
  const { signedPdfUrl } = (await status()) as { signedPdfUrl: string }
  const signed = await PDFDocument.load(await (await fetch(signedPdfUrl)).arrayBuffer())
  expect(signed.getPage(0).node.Resources()?.toString()).toContain('/Image')
  // Entered as one's own, a colleague's number goes on signing for him alone; the personnel office says that two share one.
  const atHead = async () => (await post('openApiSign', { ...request, uploadId, phoneNumber: '0912000111' })).status
  // Written through the pages' database as the person himself, while `documents` below writes from
  // the side of the server. The same number counts differently by who entered it.
  const own = doc(db, 'categoryPersonnel/tester')
  await updateDoc(own, { phone: '0900 / 0912 000 111' })
  expect([await atHead(), (await post('openApiSign', { ...request, uploadId })).status]).toEqual([403, 200])
  // Set back first, so that the second update really brings the number in from the office's side.
  for (const phone of ['0900', '0900 / 0912 000 111']) documents.update(own.path, { phone })
  expect(await atHead()).toBe(200)
  expect((await fetch(uploadUrl.replace(/id=\w+/, 'id=__proto__'), { method: 'PUT', body: 'x' })).status).toBe(403)
  // Puts the end of the link far into the future by its first digit. The link must then fail, or
  // anybody could prolong it.
  const forged = signedPdfUrl.replace(/until=\d/, 'until=9')
  expect((await fetch(forged)).status).toBe(403)

  documents.set('appConfig/kySoThu', {
    seconds: 0,
    outcome: 'rejected',
    reason: 'Sai số lô',
    refuse: 'SIGN_METHOD_DISABLED',
  })
  const pdfBase64 = pdf.toString('base64')
  // The PDF comes within the request this time, without an upload. `refuse` is already set but
  // does not touch this sign method; the one tried below gets it.
  const second = await post('openApiSign', { ...request, pdfBase64 })
  expect(await status(second.jobId)).toEqual({ status: 'rejected', rejectReason: 'Sai số lô' })
  // The first job was finished before the setting changed, and its outcome stays.
  expect(await status()).toMatchObject({ status: 'signed' })
  const workflow = { ...request, signMethod: 'pellam_workflow', pdfBase64 }
  expect(await post('openApiSign', workflow)).toMatchObject({ status: 403, code: 'SIGN_METHOD_DISABLED' })
  expect(await post('openApiSign', { ...request, pdfBase64: 'bm8=' })).toMatchObject({ code: 'PDF_INVALID' })
  // 20 << 20 is 20,971,520 bytes; one more is the smallest size over the limit. The file is given
  // by its link, the third way to hand in a PDF.
  await files.put('iso/d/a.pdf', Buffer.alloc((20 << 20) + 1), 'application/pdf')
  const large = await post('openApiSign', { ...request, pdfUrl: files.url('iso/d/a.pdf') })
  expect(JSON.stringify(large), 'which would fill the memory').toContain('lớn hơn 20 MB')
})
