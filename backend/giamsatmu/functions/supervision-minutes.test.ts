import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { membership } from '#giamsatmu/minutes/core/rights'
import { minutesStamp } from '#giamsatmu/minutes/core/values'
import { signingPurpose } from '#records/signing'
import { SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { db, doc, FieldPath, updateDoc } from '#utils/db'
import { callFunction } from '#utils/server/functions'
import { KySo } from '#utils/papers/signing'

test('a signed file becomes the next version, unless somebody else has signed meanwhile', async () => {
  const path = `${SUPERVISION_MINUTES}/m`
  const pdfPath = `${path}/bienban_v1_1.pdf`
  const members = [
    { uid: 'u', ten: 'Bình', vai: 'tt' },
    { uid: 'u', ten: 'Bình', vai: 'doi' },
    { uid: 'other', ten: 'An', vai: 'tv' },
  ] as const
  const backend = await withBackend(
    {
      [path]: { trangThai: 'choKy', toTruongUid: 'u', ...membership([...members]), chuKy: {}, pdfPath, pdfVersion: 1 },
      'appConfig/kySoThu': { seconds: 0 },
    },
    { as: { uid: 'u', role: 'user', status: 'active' } },
  )
  const document = await PDFDocument.create()
  document.addPage()
  const file = Buffer.from(await document.save())
  await backend.files.put(pdfPath, file, 'application/pdf')
  const submit = async (name: string, kyKey: string) => {
    const signer = { phone: '0912345678', email: 'u@x.vn', fileName: 'x.pdf', signatureImages: [] }
    const purpose = signingPurpose(SUPERVISION_MINUTES, 'm', kyKey)
    const pdfUrl = backend.files.url(name)!
    return (await KySo.guiKy(null, { vaiTro: 'tao', ...signer, pdfUrl, purpose })).jobId
  }
  const store = (jobId: string | undefined, kyKey: string, basePdfVersion = 1) =>
    callFunction<{ pdfVersion: number }>('bbFetchSignedPdf', { bbId: 'm', jobId, kyKey, basePdfVersion, ten: 'x' })
  const minutes = () => backend.documents.get<SupervisionMinutes>(path)!

  const [first, second] = [await submit(pdfPath, 'u#tt'), await submit(pdfPath, 'u#doi')]
  document.addPage()
  const other = `${path}/bienban_v0_1.pdf`
  await backend.files.put(other, Buffer.from(await document.save()), 'application/pdf')
  await expect(store(first, 'other#tv')).rejects.toThrow('không phải của bạn')
  for (const foreign of [await submit(other, 'u#tt'), second])
    await expect(store(foreign, 'u#tt')).rejects.toThrow('không phải của bản PDF hiện tại')
  backend.documents.set(path, { pdfLuc: 1, m1: { _luc: '2026-11-19T09:00:00' } }, { merge: true })
  await expect(store(first, 'u#tt')).rejects.toThrow('chưa có nội dung vừa sửa')
  const confirmed = { ten: 'Bình', vai: 'tt', luc: minutesStamp(), cach: 'dientu' }
  const confirm = updateDoc(doc(db, path), new FieldPath('chuKy', 'u#tt'), confirmed)
  await expect(confirm, 'without a digital signature').rejects.toThrow('chưa có nội dung vừa sửa')
  backend.documents.set(path, { pdfLuc: 0 }, { merge: true })
  for (const _ of [1, 2]) expect(await store(first, 'u#tt')).toMatchObject({ pdfVersion: 2 })
  await expect(store(second, 'u#doi')).rejects.toThrow('đã có bản PDF mới hơn')
  expect(minutes()).toMatchObject({ pdfVersion: 2, chuKy: { 'u#tt': { cach: 'pki', vai: 'tt', ten: 'Bình' } } })
  expect(Object.keys(minutes().chuKy)).toEqual(['u#tt'])

  const newest = await backend.files.get(minutes().pdfPath!)
  expect(newest!.bytes.equals(file)).toBe(false)
  await store(await submit(minutes().pdfPath!, 'u#doi'), 'u#doi', 2)
  expect(minutes().trangThai).toBe('choKy')
  // The last signature completes the minutes, here one without a digital signature.
  backend.documents.set(
    path,
    { chuKy: { 'other#tv': { ten: 'An', vai: 'tv', luc: '', cach: 'dientu' } } },
    { merge: true },
  )
  expect(minutes()).toMatchObject({ trangThai: 'hoanThanh', pdfVersion: 3 })
})
