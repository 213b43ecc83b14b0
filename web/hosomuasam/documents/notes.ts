// What stands beside the documents of a step: how far they are, and what earlier signed copies were corrected in.
import { html, nothing } from 'lit-html'
import { buocCuaVanBan, type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { parts } from '#hosomuasam/editor/parts'
import { page } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'

/** Nothing for a document that is signed as it should be. */
export function canhBaoHoc(paper: PackageDocument, pack: ProcurementPackage) {
  const warnings = page.lessons.canhBao[paper.template] ?? []
  if (pack.tap || !paper.dayCode || !warnings.length || parts.daKyHopLe?.(pack, paper)) return nothing
  return html`<details>
    <summary>⚠ Hồ sơ trước hay bị sửa ở bản ký (${warnings.length})</summary>
    <ul class="mb-0">
      ${warnings.map(({ noi, so_goi }) => html`<li>${noi} · ${so_goi} hồ sơ</li>`)}
    </ul>
  </details>`
}

/** "1/2 văn bản đã ký hợp lệ · đang làm"; by their days in practice, and where nobody reads signed copies. */
export function ttNhomVb(step: number, pack: ProcurementPackage) {
  const dated = vanBanCuaGoi(pack).filter((paper) => paper.dayCode && buocCuaVanBan(paper, pack) === step)
  const signed = pack.tap ? undefined : parts.daKyHopLe
  const done = dated.filter((paper) => (signed ? signed(pack, paper) : pack.ngay[paper.dayCode!])).length
  const steps = parts.cacBuoc?.(pack) ?? []
  const isCurrent = steps.length > 0 && step === Math.min(parts.buocHienTai?.(steps) ?? 0, steps.length)
  const text = `${done}/${dated.length} văn bản ${signed ? 'đã ký hợp lệ' : 'có ngày'}`
  return html`${text}${dated.length > 0 && done === dated.length ? ' ✓' : ''}${isCurrent ? html` · <b>đang làm</b>` : nothing}`
}
