// The state of signed copies for drawing: lists and tabs ask for it again and again, with every key that is pressed.
import { type DocumentData, duLieuVanBan } from '#hosomuasam/core/document-data'
import type { PackageDocument } from '#hosomuasam/core/document-sets'
import { goiMoi } from '#hosomuasam/core/package'
import { signedCopyOf, type SignedStatus, trangThaiBanKy } from '#hosomuasam/core/signed-status'
import { page } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'

type Known = WeakMap<object, { data?: DocumentData; status: Record<string, SignedStatus> }>
/** Packages of the list do not change: each save brings a new one. */
const listed: Known = new WeakMap()
/** The open one changes in place: known while one picture is drawn. */
let drawn: Known | undefined

function known({ da_ky }: ProcurementPackage): Known {
  if (da_ky !== page.package?.da_ky) return listed
  if (!drawn) {
    drawn = new WeakMap()
    queueMicrotask(() => (drawn = undefined))
  }
  return drawn
}

export function knownStatus(pack: ProcurementPackage, paper: PackageDocument): SignedStatus {
  if (!signedCopyOf(pack, paper.template)) return trangThaiBanKy(pack, paper)
  const all = known(pack)
  const own = all.get(pack.da_ky) ?? { status: {} }
  all.set(pack.da_ky, own)
  // Packages of the list may have been stored before a field existed.
  const whole = () => (all === listed ? { ...goiMoi(page.settings), ...pack } : pack)
  return (own.status[paper.template] ??= trangThaiBanKy(whole(), paper, () => (own.data ??= duLieuVanBan(whole()))))
}
