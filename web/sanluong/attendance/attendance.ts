// "Chấm công": what its four views share. Each keeps what it has read while the others are shown.
import type { PanelPlace } from '#records/panels'
import { showAlert, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { doiName, toName } from '#sanluong/core/names'
import { panelPlaces } from '#sanluong/catalogs'
import { catalogVersion, PCS, TRASHED_PANELS, ENDED_PANELS, WORKERS } from '#sanluong/page'
import { hasScope, scopeTest } from '#sanluong/rights'
import { thisMonth, today, thisYear } from '#utils/dates'
import { collection, db } from '#utils/db'
import { fetchFunction } from '#utils/server/functions'
import { lastRead, type ScreenReading } from '#utils/lists/last-read'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { isRefused, readMany, type Conditions } from '#utils/lists/whole-collection'
import type { Attending } from './core/day'
import { leavers, panelPeriods, type Place } from './core/placement'

export type Mode = 'day' | 'kh' | 'month' | 'year'
export const attendanceTab = { mode: 'day' as Mode, day: '', month: '', year: 0 }

/** Below figures of the device. */
export const NEWER_WHEN_ONLINE = 'Có mạng sẽ tự tải số mới.'
export const NO_SCOPE = '🔒 Bạn chưa được phân đội/điểm tiếp nhận.'

/**
 * What a view has read. Of several questions the last one counts. In each `place` the device keeps the latest answer, for
 * who looks without a network: `of` says for which question.
 */
export function viewData<Found>() {
  let asked = 0
  const state = {
    data: undefined as Found | undefined,
    loading: false,
    problem: '',
    /** The device read it then. */
    asOf: undefined as number | undefined,
    async load(place: string, of: string, read: () => Promise<Found>) {
      const mine = ++asked
      if (!hasScope()) return redraw()
      Object.assign(state, { data: undefined, loading: true, problem: '', asOf: undefined })
      redraw()
      const answer = (): Promise<ScreenReading & { data?: Found }> =>
        read().then(
          (data) => ({ data, problem: '' }),
          (error: unknown) => ({ problem: `Lỗi tải: ${reasonOf(error)}`, refused: isRefused(error) }),
        )
      await lastRead(
        place,
        answer,
        ({ data, problem }, asOf) => {
          if (mine !== asked) return
          Object.assign(state, { data, problem, asOf, loading: false })
          redraw()
        },
        of,
      )
    },
  }
  return state
}

export const recordsWhere = async <Row>(name: string, where: Conditions) =>
  (await readMany<Row>(collection(db, name), where)).map(({ data }) => data)

/** Is somebody of this place this person's? */
export function placeScopeTest() {
  const mine = scopeTest()
  return ({ doi, to }: Place) => mine({ idphongban: doi, idbophan: to })
}

let state = 0
let periods: Attending['periods'] = new Map()
/** How people are placed on a day, and who of them this person may see. */
export async function attending(): Promise<Attending & { panels: readonly PanelPlace[] }> {
  const panels = (await panelPlaces()) ?? [...PCS, ...ENDED_PANELS, ...TRASHED_PANELS]
  if (state !== catalogVersion) {
    state = catalogVersion
    periods = panelPeriods(panels)
  }
  return { panels, periods, resigned: leavers(WORKERS), inScope: placeScopeTest(), doiName, toName }
}

type Loader = () => unknown
/** What is read when a view is opened for the first time. */
export const firstLoads: Partial<Record<Mode, Loader>> = {}
const begun = new Set<Mode>()

export function ccSetMode(mode: Mode) {
  attendanceTab.mode = mode
  redraw()
  if (begun.has(mode)) return
  begun.add(mode)
  return firstLoads[mode]?.()
}

const again = (mode: Mode) => ({ read: () => begun.has(mode) && firstLoads[mode]?.() })
keepPresent(attendanceTab, 'day', today, again('day'))
keepPresent(attendanceTab, 'month', thisMonth, again('month'))
keepPresent(attendanceTab, 'year', thisYear, again('year'))

/** At each opening of the tab; later visits find it as it was left. */
export function initChamCong() {
  if (begun.size) return redraw()
  attendanceTab.day ||= today()
  attendanceTab.month ||= thisMonth()
  attendanceTab.year ||= thisYear()
  return ccSetMode(attendanceTab.mode)
}

// ---- the server's table

/** Reads a month or a year again after its computation. */
export const reloads: { month: Loader; year: Loader } = { month: () => {}, year: () => {} }

interface Answer {
  success?: boolean
  error?: string
  workers?: number
  total?: number
}

export async function ccRecompute() {
  if (!me.may('garden.manage')) return showAlert('Chỉ admin được tính sẵn chấm công.')
  const isYear = attendanceTab.mode === 'year'
  const period = isYear ? attendanceTab.year && String(attendanceTab.year) : attendanceTab.month
  if (!period) return showAlert(`Chọn ${isYear ? 'năm' : 'tháng'} trước.`)
  const question = `Tính sẵn chấm công trên máy chủ cho ${isYear ? 'NĂM' : 'tháng'} ${period}?\n(Có thể mất ~1-2 phút.)`
  if (!(await showConfirm(question))) return
  let answer: Answer
  try {
    const body = JSON.stringify(isYear ? { year: period } : { thang: period })
    answer = (await (await fetchFunction('recomputeChamCongNow', { method: 'POST', body })).json()) as Answer
  } catch (error) {
    return showAlert(`Lỗi: ${reasonOf(error)}`)
  }
  if (!answer.success) return showAlert(`❌ ${answer.error || 'Lỗi tính'}`)
  const { workers = 0, total = 0 } = answer
  void showAlert(
    isYear
      ? `✅ Đã tính sẵn chấm công năm ${period} (${total} lượt CN-tháng).`
      : `✅ Đã tính sẵn chấm công tháng ${period} (${workers} CN).`,
  )
  // The other one may hold old figures: it is read again when it is opened.
  begun.delete(isYear ? 'month' : 'year')
  begun.add(isYear ? 'year' : 'month')
  return isYear ? reloads.year() : reloads.month()
}

publish({ ccRecompute, ccSetMode, initChamCong })
