// What the open package's checks find, and its steps, for the editor and the checks tab.
import { type CheckContext, kiemTra, type StepFinding } from '#hosomuasam/core/checks'
import { kiemNguoiKyCu } from '#hosomuasam/core/signers'
import { buocHienTai, cacBuoc } from '#hosomuasam/core/steps'
import { parts, tabViews } from '#hosomuasam/editor/parts'
import { S } from '#hosomuasam/page'
import type { Finding, Goi } from '#records/procurement'
import { today } from '#utils/dates'
import { veTabKiemTra } from './checks-tab'

/** Checks of other subjects: `kiemThem.push(kiemHanBanKy)`. */
export const kiemThem: ((goi: Goi) => Finding[])[] = [(pack) => kiemNguoiKyCu(pack, S)]

const context = (pack: Goi): CheckContext => ({
  id: S.goiId,
  chiMuc: S.chiMuc,
  now: today(),
  them: kiemThem.flatMap((check) => check(pack)),
})

/** All of them, also those of later steps. */
const kiemGoiDayDu = (pack: Goi): StepFinding[] => kiemTra(pack, context(pack))

parts.kiemGoi = (pack) => kiemGoiDayDu(pack).filter(({ chuaToi }) => !chuaToi)
parts.cacBuoc = cacBuoc
parts.buocHienTai = buocHienTai
tabViews.kt = (pack) => veTabKiemTra(kiemGoiDayDu(pack))
