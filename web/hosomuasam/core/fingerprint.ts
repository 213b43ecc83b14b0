// Tells whether a document that was downloaded still says what the package says now.
import type { ProcurementPackage } from '#records/procurement'
import { buocCuaVanBan, type PackageDocument } from './document-sets'
import { dsSuDung } from './signers'

/** Not printed in any document, or handled by itself. */
const BO_QUA = new Set<string>(
  (
    'id _ver ngay so da_tai da_ky da_xoa tap trang_thai ngay_tao tao_boi tao_boi_ten tao_luc sua_boi sua_boi_ten sua_luc ' +
    'tep_bg ncc_can_kiem thanh_toan hoa_don chung_tu sd sd_ds'
  ).split(' '),
)

/** The same text for the same data, whatever the order in which its fields were written. */
const textOf = (value: unknown) =>
  JSON.stringify(value, (key, part: unknown) => {
    if (key === 'xac_nhan') return undefined // that the terms were looked at
    if (!part || typeof part !== 'object' || Array.isArray(part)) return part
    return Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
  })

/** Two 32-bit sums side by side: no secret, only a change must show. */
export function hashText(text: string): string {
  let [a, b] = [0xdeadbeef, 0x41c6ce57]
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    a = Math.imul(a ^ code, 2654435761)
    b = Math.imul(b ^ code, 1597334677)
  }
  a = Math.imul(a ^ (a >>> 16), 2246822507) ^ Math.imul(b ^ (b >>> 13), 3266489909)
  b = Math.imul(b ^ (b >>> 16), 2246822507) ^ Math.imul(a ^ (a >>> 13), 3266489909)
  return (b >>> 0).toString(16).padStart(8, '0') + (a >>> 0).toString(16).padStart(8, '0')
}

/** Days and numbers of later documents do not change an earlier one. */
export function dauVanBan(pack: ProcurementPackage, paper: PackageDocument, set: PackageDocument[]): string {
  const step = buocCuaVanBan(paper, pack)
  const before = set.filter((one) => buocCuaVanBan(one, pack) <= step)
  const taken = (codes: (string | null | undefined)[], values: Record<string, string> = {}) =>
    codes.flatMap((code) => (code && values[code] ? [[code, values[code]]] : []))
  const fields = Object.entries(pack).filter(([key, value]) => !BO_QUA.has(key) && value !== undefined)
  return hashText(
    textOf([
      Object.fromEntries([...fields, ['sd_ds', dsSuDung(pack)]]),
      taken(
        before.map(({ dayCode }) => dayCode),
        pack.ngay,
      ),
      taken(
        before.map(({ numberCode }) => numberCode),
        pack.so,
      ),
    ]),
  )
}
