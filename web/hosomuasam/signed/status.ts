// The state of signed copies for drawing: lists and tabs ask for it again and again, with every key that is pressed.
import { type DocumentData, duLieuVanBan } from '#hosomuasam/core/document-data'
import type { PackageDocument } from '#hosomuasam/core/document-sets'
import { goiMoi } from '#hosomuasam/core/package'
import { banKyCua, type SignedStatus, trangThaiBanKy } from '#hosomuasam/core/signed-status'
import { S } from '#hosomuasam/page'
import type { Goi } from '#records/procurement'

type Known = WeakMap<object, { data?: DocumentData; status: Record<string, SignedStatus> }>
/** Packages of the list do not change: each save brings a new one. */
const listed: Known = new WeakMap()
/** The open one changes in place: known while one picture is drawn. */
let drawn: Known | undefined

function known({ da_ky }: Goi): Known {
  if (da_ky !== S.goi?.da_ky) return listed
  if (!drawn) {
    drawn = new WeakMap()
    queueMicrotask(() => (drawn = undefined))
  }
  return drawn
}

export function trangThaiDaBiet(goi: Goi, vb: PackageDocument): SignedStatus {
  if (!banKyCua(goi, vb.khuon)) return trangThaiBanKy(goi, vb)
  const all = known(goi)
  const own = all.get(goi.da_ky) ?? { status: {} }
  all.set(goi.da_ky, own)
  // Packages of the list may have been stored before a field existed.
  const whole = () => (all === listed ? { ...goiMoi(S.cauHinh), ...goi } : goi)
  return (own.status[vb.khuon] ??= trangThaiBanKy(whole(), vb, () => (own.data ??= duLieuVanBan(whole()))))
}
