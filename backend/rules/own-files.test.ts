import { doc, setDoc } from 'firebase/firestore'
import { expect, test } from 'vitest'
import type { Data } from '#backend/contract'
import { toFields } from '#backend/documents/plain'
import { withBackend } from '#backend/testing'
import { db } from '#utils/db'
import { showsForeignFile } from './own-files'

test('what records show as their own file lies in their folder on this server; typed links and old entries stay', async () => {
  const low = { uid: 'an', role: 'user', hoTen: 'An' }
  const { files } = await withBackend({}, { as: low as never })
  const store = async (name: string) => {
    await files.put(name, '%PDF', 'application/pdf')
    return { url: files.url(name)!, duong: name }
  }
  const [scan, title] = [await store('qlcl/chemicals/a/1.pdf'), await store('sanluong/sodat/a/1.pdf')]
  const other = await store('qlcl/chemicals/b/1.pdf')
  const { url: fileUrl, duong: filePath } = await store('qlcl/equipmentRecords/can/1.pdf')
  const certificate = { fileUrl, filePath }
  const photo = (await store('sanluong/giamsat/L1/1.jpg')).url
  const report = (await store('qualityReports/a/final.pdf')).url
  const plan = await store('sanluong/tailieu/L_1_a/1.pdf')
  const { url: signatureImageUrl, duong: signaturePath } = await store('userSignatures/a/signature.png')
  const strange = `https://x.example${scan.url}`
  const old = { url: 'https://old.example/a.pdf', duong: 'a.pdf' }

  const cases: [what: string, collection: string, after: Data, isForeign: boolean, before?: Data][] = [
    ['a scan', 'qlclChemicals', { tepCoA: [scan] }, false],
    ['a scan on another server', 'qlclChemicals', { tepCoA: [scan, { ...scan, url: strange }] }, true],
    ['a land title as a scan', 'qlclChemicals', { tepCoA: [title] }, true],
    ['a path that would take away another file', 'qlclChemicals', { tepCoA: [{ ...scan, duong: title.duong }] }, true],
    ['a path alone', 'sanluong_so_dat', { files: [{ ten: 'Sổ', path: scan.duong }] }, true],
    ['papers by chapter', 'qlclMethodValidation', { tepHoSo: { a: [{ ...scan, url: strange }] } }, true],
    ['the scan of another record, which could be exchanged there', 'qlclChemicals', { tepCoA: [other] }, true],
    ['a certificate', 'qualityEquipmentRecords', { equipId: 'can', ...certificate }, false],
    ['that of another device', 'qualityEquipmentRecords', { equipId: 'tu-say', ...certificate }, true],
    ['none yet', 'qualityEquipmentRecords', { fileUrl: '', filePath: '' }, false],
    ['an old entry beside a new one', 'sanluong_so_dat', { files: [title, old] }, false, { files: [old] }],
    ['a paper of a lot', 'sanluong_lo_tailieu', { loCode: 'L 1/a', ...plan }, false],
    ['that of another lot', 'sanluong_lo_tailieu', { loCode: 'L2', ...plan }, true],
    ['photos', 'sanluong_giamsat', { photos: [photo] }, false],
    ['a photo elsewhere', 'sanluong_giamsat', { photos: [photo, strange] }, true],
    ['a picture that waits on the device', 'sanluong_giamsat', { photos: ['blob:http://x/1'] }, false],
    ['the own signature', 'userSignatures', { signatureImageUrl, signaturePath }, false],
    ['a path to other papers beside it', 'userSignatures', { signatureImageUrl, signaturePath: scan.duong }, true],
    ['the report', 'qualityReports', { finalPdfUrl: report }, false],
    ['a comment on an alert', 'garden_alerts/*/comments', { imageUrl: strange }, true],
    ['a typed link', 'eudrOrders', { documents: [{ type: 'Hóa đơn', url: 'https://drive.example/1' }] }, false],
  ]
  const document = (data: Data) => ({ path: 'c/a', fields: toFields(data), created: 1, updated: 1 })
  const ownServer = (url: string) => (url.startsWith('/') ? files.findByUrl(url) : null)
  for (const [what, collection, after, isForeign, before] of cases) {
    const change = { path: 'c/a', before: before ? document(before) : null, after: document(after) }
    expect(showsForeignFile(collection, change, ownServer), what).toBe(isForeign)
  }
  await expect(setDoc(doc(db, 'vpp_products/a'), { name: 'Bút', imageUrl: strange })).rejects.toThrow('Tệp đính kèm')
})
