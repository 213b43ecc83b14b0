// What the procurement page holds in common: the open package, the lists, and what the main pane shows.
import {
  C_GOI,
  type Contractor,
  type ProcurementPackage,
  type IndexEntry,
  type Lessons,
  type MainDepartment,
  type Signers,
} from '#records/procurement'
import { me } from '#utils/me'
import { VersionedDraft } from './versioned-draft'
import type { DepartmentEntry, PersonEntry } from './core/people'
import { mergeField } from './core/together'
import { DEFAULT_SETTINGS } from './constants'

/** The open package. Who changes it says `henLuu()`. */
export const packageDraft = new VersionedDraft<ProcurementPackage>(
  C_GOI,
  undefined,
  (names) => !names.includes('thanh_toan') && !names.includes('da_xoa'), // who pays has seen everything
  mergeField,
)
export const henLuu = () => packageDraft.changed()
export const luuGoi = () => packageDraft.save()

/** What the AI's wording replaced; purpose and summary only where it filled them in, with what it wrote there. */
export interface FormerWording {
  dn_lydo: string
  muc_dich?: string
  muc_dich_ai?: string
  tom_tat?: string
  tom_tat_ai?: string
}

export const page = {
  get package() {
    return packageDraft.doc
  },
  get packageId() {
    return packageDraft.id
  },
  settings: DEFAULT_SETTINGS,
  /** Saved signers by department code. */
  departmentSigners: {} as Record<string, { pb: MainDepartment; nguoi_ky: Signers }>,
  contractors: [] as (Contractor & { id: string; sua_boi?: string })[],
  /** Newest change first. */
  packages: [] as (ProcurementPackage & { id: string })[],
  /** Of the older packages: on their way, or not to be had. */
  olderPackages: '' as '' | 'loading' | 'failed',
  packageIndex: [] as IndexEntry[],
  lessons: { mac: {}, khoang: {}, canhBao: {}, soBanKy: 0, soGoi: 0 } as Lessons,
  departments: [] as DepartmentEntry[],
  people: [] as PersonEntry[],
  /** Names of people who have left the company. */
  leavers: [] as string[],
  tab: 'chung',
  /** The step that the person looks at, from 1; null: the current one. */
  chosenStep: null as number | null,
  /** The step box is folded. */
  isStepFolded: false,
  /** Open groups of the documents tab, by step; null: those of the current step. */
  openGroups: null as Set<number> | null,
  /** The goods tab shows the contractor's prices; null: once there are some. */
  showsContractorPrices: null as boolean | null,
  /** The AI wrote the reason, and nobody has touched it since. */
  isReasonFromAi: false,
  /** Earlier wordings of the reason, to go back to. */
  formerReasons: [] as FormerWording[],
  /** Of the main pane: '' is the open package. A module that brings another one adds it to `panes`. */
  pane: '' as '' | 'overview' | 'statements',
  /** The sidebar's filter. */
  filter: '',
}

/** Contents of the main pane, by `page.pane`; '' is the editor. */
export const panes: Partial<Record<typeof page.pane, () => unknown>> = {}

/** Sees the packages of everybody: an auditor's record reads as an administrator's, too. */
export const seesAllPackages = () => String(me.record?.role).toLowerCase() === 'admin'
/** Also where the open package has been paid: its goods, prices and contract stay. */
export const isLocked = () => !me.writes || !!page.package?.thanh_toan?.xong
