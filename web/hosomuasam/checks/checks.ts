// What the open package's checks find, and its steps, for the editor and the checks tab.
import { type CheckContext, kiemTra, type StepFinding } from '#hosomuasam/core/checks'
import { checkFormerSigners } from '#hosomuasam/core/signers'
import { buocHienTai, cacBuoc } from '#hosomuasam/core/steps'
import { parts, tabViews } from '#hosomuasam/editor/parts'
import { page } from '#hosomuasam/page'
import type { Finding, ProcurementPackage } from '#records/procurement'
import { today } from '#utils/dates'
import { veTabKiemTra } from './checks-tab'

/** Checks of other subjects: `furtherChecks.push(kiemHanBanKy)`. */
export const furtherChecks: ((pack: ProcurementPackage) => Finding[])[] = [(pack) => checkFormerSigners(pack, page)]

const context = (pack: ProcurementPackage): CheckContext => ({
  id: page.packageId,
  packageIndex: page.packageIndex,
  now: today(),
  furtherFindings: furtherChecks.flatMap((check) => check(pack)),
})

/** All of them, also those of later steps. */
const kiemGoiDayDu = (pack: ProcurementPackage): StepFinding[] => kiemTra(pack, context(pack))

parts.kiemGoi = (pack) => kiemGoiDayDu(pack).filter(({ isLater }) => !isLater)
parts.cacBuoc = cacBuoc
parts.buocHienTai = buocHienTai
tabViews.kt = (pack) => veTabKiemTra(kiemGoiDayDu(pack))
