/*
 * Runs the signing client through submission, waiting and fetching, and checks how it reads the
 * service's answers. The first test uses the test backend, where the record at `script` decides
 * how a job turns out and can be changed while the job waits. The later tests replace `fetch`, so
 * that they choose the answers themselves, and some also look at what was sent. Settings stay in
 * the client's module and a refused method is remembered on the device, so a test has to reset
 * such state before it relies on it.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { fetchSigned, KySo, type SigningRequest, waitForSigning } from './signing'

const script = 'appConfig/kySoThu'
const request: SigningRequest = {
  vaiTro: 'tao',
  phone: '0900',
  email: 'lan@dorvan.example',
  fileName: 'bien-ban.pdf',
  signatureImages: [],
}
async function onePage() {
  const pdf = await PDFDocument.create()
  pdf.addPage()
  return new Blob([new Uint8Array(await pdf.save())], { type: 'application/pdf' })
}

test('a PDF goes in, waits for its signer, and comes back signed; refusals and delays are told apart', async () => {
  const endpoint = 'https://us-central1-ky.example/openApiSign'
  const { documents } = await withBackend({ [script]: { seconds: 0, outcome: 'pending' } })
  // `true` skips settings already held in the module. The null found here is not kept, so the
  // plain call below reads the record again.
  expect(await KySo.napCauHinh(true)).toBeNull()
  documents.set('appConfig/openApiSign', { endpoint, useProxy: true })
  const cfg = await KySo.napCauHinh()
  expect(cfg?.endpoint).toBe('https://asia-southeast1-ky.example/openApiSign')

  const uploadId = await KySo.taiTruoc(cfg, await onePage())
  // `uploadId` comes first among the three ways to name a document, so these unusable bytes are
  // never sent.
  const job = await KySo.guiKy(cfg, { ...request, uploadId, pdfBase64: 'not a PDF' })
  expect(job).toMatchObject({ success: true, cach: 1, jobId: expect.any(String) })
  const seen: string[] = []
  const waited = waitForSigning(cfg, job, {
    every: 10,
    onState({ status }) {
      seen.push(status)
      // `onState` runs before the next question is asked, so the third answer is already the
      // signed one.
      if (seen.length === 2) documents.set(script, { seconds: 0 })
    },
  })
  const { status, signedPdfUrl } = await waited
  expect([status, seen.slice(0, 3)]).toEqual(['signed', ['pending', 'pending', 'signed']])
  // With this address the download fails, and `fetchSigned` has to ask for a fresh one by the
  // job's id.
  const expired = signedPdfUrl!.replace(/until=\d+/, 'until=1')
  const signed = await PDFDocument.load(await (await fetchSigned(cfg, job.jobId!, expired)).arrayBuffer())
  expect(signed.getPageCount()).toBe(1)

  // Submits as `duyet`, which takes the workflow method (`cach` 2). Only such a job is cancelled
  // when its wait runs out, as the last check here needs.
  const outcome = async (how: object, limit?: number) => {
    documents.set(script, { seconds: 0, ...how })
    const pdfBase64 = Buffer.from(await (await onePage()).arrayBuffer()).toString('base64')
    const next = await KySo.guiKy(cfg, { ...request, vaiTro: 'duyet', pdfBase64 })
    return { jobId: next.jobId!, ...(await waitForSigning(cfg, next, { every: 5, limit })) }
  }
  expect(await outcome({ outcome: 'rejected', reason: 'Sai số lô' })).toMatchObject({
    status: 'rejected',
    message: 'Bị từ chối: Sai số lô',
  })
  expect(await outcome({ outcome: 'expired' })).toMatchObject({ status: 'expired', message: 'Hết hạn chờ ký' })
  const late = await outcome({ outcome: 'pending' }, 20)
  expect(late).toMatchObject({ status: 'late', message: 'Mở app Pellam, bấm "Xác nhận trình ký" rồi ký.' })
  // The job that nobody waits for is cancelled at the service.
  await expect
    .poll(() => KySo.trangThai(cfg, late.jobId))
    .toMatchObject({ status: 'rejected', message: 'Hồ sơ ký đã bị huỷ' })
})

/** Answers in place of the relay, and notes what was asked. */
function relay(answer: (sent: any, operation: string) => [status: number, body: object]) {
  const asked: any[] = []
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit = {}) => {
    const sent = body ? JSON.parse(body as string) : {}
    asked.push(sent)
    // The operation is the last part of the path; the job's id is in the query and does not get in
    // the way.
    const [status, said] = answer(sent, new URL(address).pathname.split('/').at(-1)!)
    return Response.json(said, { status })
  })
  return asked
}

test('who signs on the phone that waits is heard, though it slept past the limit and wakes without a network', async () => {
  const answers = [
    () => Promise.reject(new TypeError('Failed to fetch')),
    () => Response.json({ status: 'signed', signedPdfUrl: 'a' }),
  ]
  vi.stubGlobal('fetch', async () => answers.shift()!())
  onTestFinished(() => void vi.unstubAllGlobals())
  // With `limit: 0` the time is up at the first answer. That one has no HTTP status, so it counts
  // as unheard, and up to five of those are forgiven; the second question finds the signature.
  expect(await waitForSigning(null, { jobId: 'a', cach: 2 }, { every: 1, limit: 0 })).toMatchObject({
    status: 'signed',
  })
})

test('an approver signs by the other method while the workflow is refused, for six hours', async () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ now: new Date('2026-05-04T01:00:00Z') })
  const asked = relay(({ signMethod }) =>
    signMethod === 'pellam_workflow' ? [403, { code: 'SIGN_METHOD_DISABLED' }] : [200, { success: true, jobId: 'j' }],
  )
  const methods = async (more: Partial<SigningRequest> = {}) => {
    // Emptied in place, because the stubbed `fetch` goes on pushing into this same array.
    asked.length = 0
    const { cach } = await KySo.guiKy(null, { ...request, vaiTro: 'duyet', pdfBase64: 'AA', ...more })
    return [cach, ...asked.map(({ signMethod }) => signMethod)]
  }
  // Spaces are stripped before the digits are counted: '0790 9000 1234' becomes 079090001234. The
  // workflow sends it as `creatorCccd`, the other method as `soCccd`.
  expect(await methods({ soCccd: '0790 9000 1234' })).toEqual([1, 'pellam_workflow', 'external_auth'])
  expect(asked.map(({ creatorCccd, soCccd }) => creatorCccd ?? soCccd)).toEqual(['079090001234', '079090001234'])
  // The refusal just noted skips the workflow, so one request goes out. Eleven digits are not a
  // whole number, and the field is left out.
  expect(await methods({ soCccd: '07909000123' })).toEqual([1, 'external_auth'])
  expect(asked[0].soCccd).toBeUndefined()
  // Exactly six hours after 01:00. The refusal counts only while less than that has passed, so the
  // workflow is tried again, and refused again.
  vi.setSystemTime(new Date('2026-05-04T07:00:00Z'))
  expect(await methods()).toEqual([1, 'pellam_workflow', 'external_auth'])

  // Forgets the refusal noted at 07:00; otherwise the next request would skip the workflow and
  // come back with `cach` 1.
  kept.clear()
  const refused = relay(() => [400, { code: 'CCCD_KHONG_KHOP', error: 'no match' }])
  expect(await KySo.guiKy(null, { ...request, vaiTro: 'duyet' })).toMatchObject({
    success: false,
    cach: 2,
    error: 'no match',
    thongBao: expect.stringContaining('CCCD'),
  })
  // Only `SIGN_METHOD_DISABLED` leads on to the other method; any other refusal ends the
  // submission after one request.
  expect(refused).toHaveLength(1)
})

test('the states of the service', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A case without a message leaves it unchecked, while '' demands an empty one. The last two have
  // no `status` and stay pending, whatever their HTTP code.
  const cases: [http: number, answer: object, status: string, message?: string][] = [
    [200, { status: 'completed' }, 'signed'],
    [200, { status: 'delivery_failed', signedPdfUrl: 'https://ky.example/a' }, 'signed'],
    [200, {}, 'pending', ''],
    [200, { status: 'redrafting', message: 'Soạn lại' }, 'pending', 'Soạn lại'],
    [200, { status: 'cancelled', rejectReason: 'trùng' }, 'rejected', 'Hồ sơ ký đã bị huỷ: trùng'],
    [200, { status: 'handoff_error', errorMessage: 'eOffice' }, 'error', 'eOffice'],
    [503, {}, 'pending', 'Dịch vụ ký số đang tạm ngưng. Chờ vài phút rồi thử lại.'],
    [401, { error: 'expired' }, 'pending', 'expired'],
  ]
  for (const [http, answer, status, message] of cases) {
    // 'completed' comes without an address, so the client asks a second operation for one.
    relay((_, operation) =>
      operation === 'openApiSignStatus' ? [http, answer] : [200, { signedPdfUrl: 'https://ky.example/fresh' }],
    )
    const state = await KySo.trangThai(null, 'j')
    expect([answer, state.status, message === undefined || state.message]).toEqual([answer, status, message ?? true])
    expect(!!state.signedPdfUrl).toBe(status === 'signed')
  }
  // Signed, but the file is not to be had: the caller asks on, and reads why.
  relay((_, operation) =>
    operation === 'openApiSignStatus' ? [200, { status: 'signed' }] : [403, { code: 'FILE_RESTRICTED_NORTANE_SIGNER' }],
  )
  // The failed fetch of the file supplies the message, since the status answer had none.
  expect(await KySo.trangThai(null, 'j')).toMatchObject({
    status: 'pending',
    message: expect.stringContaining('không cho tải tệp'),
  })
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')))
  // A lost connection is caught inside and becomes an empty answer, so the caller sees no error.
  expect(await KySo.trangThai(null, 'j')).toMatchObject({ status: 'pending', message: '' })
})
