// Takes over into the package what a signed copy says otherwise, and takes it back.
import type { AppliedChange, GoodsLine, ProcurementPackage, SignedCopy, WordingRule } from '#records/procurement'
import { today } from '#utils/dates'
import { fieldAt } from '#utils/documents/field-at'
import type { Difference } from './collation'
import { duLieuVanBan } from './document-data'
import { tenThuong } from './names'
import { banSao, emptyLine, setAtPath } from './package'
import { gopThayChu, mauTim, type TextCell, type WordingChange } from './wording'

const copyOf = (value: unknown) => (value == null ? null : banSao(value))

function write(pack: ProcurementPackage, path: string, value: unknown) {
  setAtPath(pack, path, value)
  if (path === 'ncc.ten') pack.ncc.ten_thuong = tenThuong(String(value ?? ''))
}

/** Indexes in paths are those of the lines as they were compared: lines go and come last. */
export function apMucDaKy(pack: ProcurementPackage, differences: Difference[]): AppliedChange[] {
  const done: AppliedChange[] = []
  for (const { path, nhan, app, ky, gt } of differences) {
    if (!path || path === 'items+' || path === 'items-') continue
    done.push({ path, nhan, app, ky, gt, cu: copyOf(fieldAt(pack, path)) })
    write(pack, path, gt)
  }
  const added = differences
    .filter(({ path }) => path === 'items+')
    .map(({ gt }) => ({ ...emptyLine(), ...banSao(gt as Partial<GoodsLine>) }))
  const dropped = new Set(differences.filter(({ path }) => path === 'items-').map(({ gt }) => gt as number))
  if (!added.length && !dropped.size) return done
  const cu = banSao(pack.items)
  pack.items = [...pack.items.filter((_, at) => !dropped.has(at)), ...added]
  const what = [added.length && `Thêm ${added.length} dòng hàng`, dropped.size && `bỏ ${dropped.size} dòng hàng`]
  done.push({
    path: 'items',
    nhan: `${what.filter(Boolean).join(', ')} theo bản ký`,
    app: `${cu.length} dòng`,
    ky: `${pack.items.length} dòng`,
    gt: banSao(pack.items),
    cu,
  })
  return done
}

/** Texts that documents print while their field is empty: a changed one is written into the field. */
export function oAoCuaGoi(pack: ProcurementPackage): TextCell[] {
  const data = duLieuVanBan(pack)
  const isEmpty = (text: string | undefined) => !text?.trim()
  return [
    ...(isEmpty(pack.dn_lydo) ? [{ path: 'dn_lydo', gt: data.dn_lydo }] : []),
    ...(isEmpty(pack.nt?.noidung) ? [{ path: 'nt.noidung', gt: data.nt_noidung }] : []),
    ...pack.items.flatMap(({ yc }, at) => {
      const printed = data.items[at]?.yc ?? ''
      return isEmpty(yc) && printed ? [{ path: `items.${at}.yc`, gt: printed }] : []
    }),
  ]
}

const short = (text: string) => text.slice(0, 40)

export function apCauChu(pack: ProcurementPackage, changes: WordingChange[], khuon: string): AppliedChange[] {
  const done: AppliedChange[] = []
  for (const { cach, cu, moi, o = [] } of changes) {
    if (cach !== 'o') continue
    for (const hit of o) {
      const before = fieldAt(pack, hit.path)
      // Another change may have been made in the same text.
      const text = typeof before === 'string' && before.trim() ? before : hit.cu
      const gt = text.normalize('NFC').replace(mauTim(cu), () => moi)
      const nhan = `Câu chữ (${hit.path}) theo bản ký`
      done.push({ path: hit.path, nhan, app: cu, ky: moi || '(bỏ)', gt, cu: copyOf(before) })
      write(pack, hit.path, gt)
    }
  }
  const rules: WordingRule[] = changes
    .filter(({ cach }) => cach === 'khuon')
    .map(({ cu, moi }) => ({ cu, moi, khuon, luc: today() }))
  if (!rules.length) return done
  const cu = Array.isArray(pack.thay_chu) ? banSao(pack.thay_chu) : null
  pack.thay_chu = gopThayChu(cu ?? [], rules)
  const list = rules.map((rule) => `“${short(rule.cu)}” → “${short(rule.moi) || '(bỏ)'}”`).join('; ')
  done.push({
    path: 'thay_chu',
    nhan: `Câu chữ mẫu theo bản ký (áp cho mọi văn bản xuất sau): ${list}`,
    app: `${rules.length} chỗ`,
    ky: 'đã thay',
    gt: banSao(pack.thay_chu),
    cu,
  })
  return done
}

const touch = (a: string, b: string) => a === b || a.startsWith(`${b}.`) || b.startsWith(`${a}.`)

/** Later corrections join the earlier ones: each field keeps what was there before the first. */
export function ghiApDung(copy: SignedCopy, changes: AppliedChange[]) {
  if (!changes.length) return
  const list = copy.ap_dung && !copy.ap_dung.hoan_tac ? [...copy.ap_dung.ds] : []
  for (const change of changes) {
    const at = list.map(({ path }) => touch(path, change.path)).lastIndexOf(true)
    const before = list[at]
    if (before?.path === change.path) list[at] = { ...change, app: before.app, cu: before.cu }
    else list.push(change)
  }
  copy.ap_dung = { ds: list }
}

/** The store may give fields back in another order. */
const sorted = (value: unknown): string =>
  JSON.stringify(value ?? null, (_, part: unknown) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  )

/** What somebody has changed since then stays; the answer names it. */
export function undoApplied(pack: ProcurementPackage, copy: SignedCopy): AppliedChange[] {
  const kept: AppliedChange[] = []
  for (const change of [...(copy.ap_dung?.ds ?? [])].reverse()) {
    const { path, gt, cu } = change
    // In a list that stays as it is now, the lines may have other places than when they were corrected.
    const within = kept.some((later) => path.startsWith(`${later.path}.`))
    if (within || sorted(fieldAt(pack, path)) !== sorted(gt)) kept.push(change)
    else write(pack, path, cu === null ? undefined : banSao(cu))
  }
  if (copy.ap_dung) copy.ap_dung = { ...copy.ap_dung, hoan_tac: true }
  return kept
}
