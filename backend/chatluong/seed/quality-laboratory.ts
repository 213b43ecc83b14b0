// Who does what in the laboratory of the sample company. Its people come before it.
import { LAB_ASSIGNMENTS, type LabAssignment, type LabLevel, type LabPermission } from '#records/laboratory'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Gives every key in a space-separated list the same level: given('CB TRO', 'C') yields { CB: 'C',
 * TRO: 'C' }. The cast is unchecked, so the compiler does not catch a mistyped key, and an empty
 * list would leave one entry under ''.
 */
const given = <Key extends string>(keys: string, level: LabLevel = 'chinh') =>
  Object.fromEntries(keys.split(' ').map((key) => [key, level])) as Record<Key, LabLevel>
/**
 * Uses the same splitting with `true` in place of a level. A permission that is not listed is
 * absent rather than false.
 */
const rights = (keys: string) => given(keys, true) as Partial<Record<LabPermission, boolean>>

/**
 * The keys are user ids; `sample` puts each one into both the record's path and its `userId`.
 */
const assignments: Record<string, Omit<LabAssignment, 'id'>> = {
  nv0017: {
    name: 'Cao Thị Hiền',
    position: 'truongPhong',
    svrIndicators: given('CB TRO PRI', 'C'),
    latexIndicators: given('TSC DRC', 'C'),
    congViec: given('chungChi'),
    permissions: rights('canInput canEdit canDelete canApprove canReport canEditSampleQty canManageHR'),
  },
  kiemnghiem: {
    name: 'Võ Thị Nghiệm',
    position: 'knvSVR',
    svrIndicators: { ...given('CB TRO BH NITO PRI'), ...given('MAU ML', 'R') },
    latexIndicators: { ...given('TSC DRC NH3 PH'), ...given('MST VFA KOH Viscosity', 'C') },
    congViec: given('nhanMau soanMau phaHoaChat'),
    permissions: rights('canInput canEdit canReport canAIFill'),
  },
  nv0018: {
    name: 'Mai Xuân Lộc',
    position: 'knvLatex',
    svrIndicators: { ...given('MAU ML'), ...given('CB TRO', 'R'), ...given('PRI', 'G') },
    latexIndicators: { ...given('MST VFA KOH Viscosity'), ...given('TSC DRC', 'R') },
    congViec: { ...given('luuMau nghiemThuMuNuoc'), ...given('soanMau', 'R') },
    permissions: rights('canInput canEdit'),
  },
}

/**
 * Each person gets one open-ended assignment, valid from 1 January of the current year, so it
 * covers today whenever the seed runs.
 */
export const sample = (): SampleRecords =>
  Object.fromEntries(
    Object.entries(assignments).map(([userId, assignment]) => [
      `${LAB_ASSIGNMENTS}/${userId}-1`,
      {
        ...assignment,
        userId,
        validFrom: `${new Date().getFullYear()}-01-01`,
        validTo: null,
        note: '',
        createdAt: new Date(),
        updatedAt: new Date(),
        updatedBy: 'admin',
      },
    ]),
  )
