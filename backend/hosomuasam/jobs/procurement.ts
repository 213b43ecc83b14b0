// Every stored package and payment statement has its entry in the index that all departments see; packages for practice
// have none.
import { isDeepStrictEqual } from 'node:util'
import { doiChieuDaKy } from '#hosomuasam/core/collation'
import { vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { banGhiKinhNghiem } from '#hosomuasam/core/lessons'
import { chiMucCuaGoi, withAllFields, goiMoi, invoiceIndex } from '#hosomuasam/core/package'
import { statementIndexId } from '#hosomuasam/core/paid-twice'
import { TAKEN_BACK_WITHIN } from '#hosomuasam/core/settled'
import { signedCopyOf, wholeReading, khopLoaiVb, isOfOtherPackage } from '#hosomuasam/core/signed-status'
import { statementIndexEntry, wholeStatement } from '#hosomuasam/statements/core/statement'
import type { Statement } from '#records/payment-statements'
import {
  C_BK,
  C_CM,
  C_GOI,
  C_KN,
  type ProcurementPackage,
  type IndexEntry,
  type SignedReading,
} from '#records/procurement'
import { today } from '#utils/dates'
import { daily, onWrite } from '#backend/jobs/index'

onWrite(C_GOI, ({ backend: { documents }, id, after: pack }) => {
  const path = `${C_CM}/${id}`
  if (!pack) return documents.delete(path)
  if (pack.tap) return
  const now = new Date()
  const known = documents.get<IndexEntry>(path)
  const index = { ...chiMucCuaGoi(pack, today()), ...paidSince(pack, known, now), sua_luc: now }
  // Its papers' days may still be corrected; whether a need was split is seen where it was bought.
  const stays = known?.tra_luc && !known.bo_luc && pack.thanh_toan?.xong
  documents.set(path, stays ? { ...index, pb_ma: known.pb_ma, ngay: known.ngay, nam: known.nam } : index)
})

/** People work the wording off: it is no other reading. */
const withoutWording = (reading: Partial<SignedReading>) => ({ ...reading, sua_doi: null, sua_doi_xem: null })

/**
 * What the AI has read in a signed copy teaches the packages of all departments, in the name of who stored it: two invented
 * readings would give everybody's next contracts another warranty, so what one person alone has read teaches only him.
 */
onWrite(C_GOI, ({ backend: { documents }, id, before, after: now }) => {
  if (!now || now.tap) return
  // With what was read the page may already have corrected the package.
  const pack = withAllFields(before ?? now, goiMoi(undefined))
  for (const paper of vanBanCuaGoi(now)) {
    const [known, read] = [before, now].map((one) => one && signedCopyOf(one, paper.template)?.ai)
    if (!read || (known && isDeepStrictEqual(withoutWording(known), withoutWording(read)))) continue
    const reading = wholeReading(read)
    // A paper of another kind, or of another package, says nothing about this one.
    if (!khopLoaiVb(paper, reading) || isOfOtherPackage(pack, reading)) continue
    const lesson = banGhiKinhNghiem(now, paper, reading, doiChieuDaKy(pack, paper, reading), id, now.sua_boi)
    documents.set(`${C_KN}/${id}_${paper.template}`, { ...lesson, luc: new Date() })
  }
})

/** An invoice that two clerks pay shows to both. */
onWrite(C_BK, ({ backend: { documents }, id, after }) => {
  const path = `${C_CM}/${statementIndexId(id)}`
  if (after) documents.set(path, { ...statementIndexEntry(wholeStatement(after)), sua_luc: new Date() })
  else documents.delete(path)
})

/** Entries of an earlier version spell invoices otherwise than the next dossier does: these would be paid twice. */
daily('invoices of dossiers', '02:15', async ({ documents }) => {
  function invoicesOf(id: string, { la_bk }: IndexEntry) {
    const statement = la_bk && documents.get<Statement>(`${C_BK}/${id.replace(/_bk$/, '')}`)
    const pack = !la_bk && documents.get<ProcurementPackage>(`${C_GOI}/${id}`)
    return statement
      ? { chung_tu: statementIndexEntry(wholeStatement(statement)).chung_tu }
      : pack
        ? invoiceIndex(pack)
        : {}
  }
  for (const { id, path, data } of documents.list(C_CM)) {
    const now = invoicesOf(id, data)
    if (!isDeepStrictEqual({ ...data, ...now }, data)) documents.update(path, { ...now, sua_luc: new Date() })
    await new Promise(setImmediate) // others get their answers in between
  }
})

/** A mark that is set again soon after it was taken back tells of the same payment: its days do not begin anew. */
function paidSince(
  { thanh_toan }: ProcurementPackage,
  known: IndexEntry | null,
  now: Date,
): Pick<IndexEntry, 'tra_luc' | 'bo_luc'> {
  const { tra_luc, bo_luc } = known ?? {}
  if (!thanh_toan?.xong) return tra_luc ? { tra_luc, bo_luc: bo_luc ?? now } : {}
  const isNew = bo_luc instanceof Date && +now - +bo_luc > TAKEN_BACK_WITHIN * 86_400_000
  return { tra_luc: (!isNew && tra_luc) || now }
}
