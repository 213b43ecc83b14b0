// What the open package's checks find, and its steps, for the editor and the checks tab.
import { type CheckContext, kiemTra, type StepFinding } from '#hosomuasam/core/checks'
import { buocHienTai, cacBuoc } from '#hosomuasam/core/steps'
import { parts, tabViews } from '#hosomuasam/editor/parts'
import { S } from '#hosomuasam/page'
import type { Finding, Goi } from '#records/procurement'
import { today } from '#utils/dates'
import { veTabKiemTra } from './checks-tab'

/** Checks of other subjects: `kiemThem.push(kiemHanBanKy)`. */
export const kiemThem: ((goi: Goi) => Finding[])[] = []

const context = (goi: Goi): CheckContext => ({
  id: S.goiId,
  chiMuc: S.chiMuc,
  now: today(),
  them: kiemThem.flatMap((check) => check(goi)),
})

/** All of them, also those of later steps. */
const kiemGoiDayDu = (goi: Goi): StepFinding[] => kiemTra(goi, context(goi))

parts.kiemGoi = (goi) => kiemGoiDayDu(goi).filter(({ chuaToi }) => !chuaToi)
parts.cacBuoc = cacBuoc
parts.buocHienTai = buocHienTai
tabViews.kt = (goi) => veTabKiemTra(kiemGoiDayDu(goi))
