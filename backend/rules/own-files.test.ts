import { readFileSync } from 'node:fs'
import { doc, setDoc } from 'firebase/firestore'
import { expect, test } from 'vitest'
import type { Data } from '#backend/contract'
import { toFields } from '#backend/documents/plain'
import { withBackend } from '#backend/testing'
import { db } from '#utils/db'
import type { Kind } from './kinds'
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

/** Where pages store the files of the record "a". */
const STORED_AT: Record<string, string> = {
  categoryPersonnel: 'avatars/a/1.jpg',
  eudrDocuments: 'eudr_docs/dds/d/1.pdf',
  eudrTollPartners: 'eudrTollDocs/a/1.pdf',
  garden_alerts: 'sanluong/canhbao/L1/1.jpg',
  'garden_alerts/{alert}/comments': 'sanluong/canhbao/a/cmt_1.jpg',
  isoExternalStandards: 'iso/external/a/ISO 9001.pdf',
  isoNCRs: 'hdkpRecords/a/1.pdf',
  qlclAuditRounds: 'auditRecords/a/baocao/1.pdf',
  qlclChemicals: 'qlcl/chemicals/a/1.pdf',
  qlclComplaints: 'qlcl/complaintRecords/kn/a/1.pdf',
  qlclConfidentiality: 'qlcl/confidentiality/a/1.pdf',
  qlclMethodValidation: 'mvRecords/a/quyetdinh/1.pdf',
  qlclMgmtReview: 'qlcl/mgmtReview/a/1.pdf',
  qlclPTRounds: 'ptRecords/a/1.pdf',
  qlclQCSamples: 'qlcl/qcSamples/a/1.pdf',
  qlclRiskRounds: 'qlcl/riskRecords/a/1.pdf',
  qlclSuppliers: 'qlcl/suppliers/a/1.pdf',
  qualityEquipment: 'equipmentRecords/a/nghiemthu_1.pdf',
  qualityEquipmentPlans: 'equipmentRecords/can/nghiemthu_1.pdf',
  qualityEquipmentRecords: 'qlcl/equipmentRecords/can/1.pdf',
  qualityReports: 'qualityReports/a/final.pdf',
  sanluong_bonphan_nk: 'sanluong/bonphan/L1/1.jpg',
  sanluong_giamsat: 'sanluong/giamsat/L1/nv_1.jpg',
  sanluong_lo_tailieu: 'sanluong/tailieu/L_1/1.pdf',
  sanluong_nhansu: 'nhansu_photos/a/photo.jpg',
  sanluong_so_dat: 'sanluong/sodat/moi/1_So do.pdf',
  userSignatures: 'userSignatures/a/signature.png',
  vpp_products: 'vpp_products/a_1_Bút bi.png',
}
const names = { refType: 'dds', refId: 'd', equipId: 'can', loCode: 'L 1' }

test('under every name that its records have for a file, a page stores one of their own', async () => {
  const { files } = await withBackend()
  const kinds = JSON.parse(readFileSync(`${import.meta.dirname}/kinds.json`, 'utf8')) as Record<string, Kind>
  for (const [collection, path] of Object.entries(STORED_AT)) {
    await files.put(path, 'x', 'application/pdf')
    const url = files.url(path)!
    let found = 0
    const filled = (kind: Kind, name = ''): unknown => {
      const { list, map, each } = typeof kind === 'string' ? {} : kind
      if (list) return name === 'photos' ? [url] : [filled(list)]
      if (map) return Object.fromEntries(Object.entries(map).map(([field, one]) => [field, filled(one, field)]))
      if (each) return { one: filled(each) }
      const value = name === 'dataUrl' ? 'data:image/png;base64,AA' : /^url$|Url$/.test(name) ? url : undefined
      found += Number(!!value)
      return value ?? (/^(duong|path)$|Path$/.test(name) ? path : '')
    }
    const record = { ...(filled(kinds[collection]!) as Data), ...names }
    const after = { path: `c/a`, fields: toFields(record), created: 1, updated: 1 }
    const key = collection.replace(/\{\w+\}/g, '*')
    expect(found || 'photos' in record, collection).toBeTruthy()
    expect(showsForeignFile(key, { path: 'c/a', before: null, after }, files.findByUrl), collection).toBe(false)
  }
})
