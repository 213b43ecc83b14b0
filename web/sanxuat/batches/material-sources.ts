// The factory's material sources, and the factor that makes DRC of the total solids of each.
import { redraw } from '#components/screens'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { FACTORY_SETTINGS, TSC_FACTORS } from '#records/shift-schedules'
import {
  sourceBadge,
  sourceOfTank,
  tscFactor,
  type TscFactors,
  USUAL_TSC_FACTOR,
} from '#sanxuat/batches/core/batch-tanks'
import { db, doc, getDoc, getDocFromServer } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { QCache } from '#sanxuat/qcache'

const MAX_AGE_MS = 300_000
const FACTORS = 'sanxuat_tsc_drc_factors'

const kept = deviceValue<MaterialSource[]>(MATERIAL_SOURCES)
let sources: MaterialSource[] = Array.isArray(kept) ? kept : []
let factors: Required<TscFactors> = { default: USUAL_TSC_FACTOR, bySource: {}, ...deviceValue<TscFactors>(FACTORS) }

/** The list that laboratory, factory and traceability share. Fails only when nobody knows any. */
export async function loadSources(): Promise<readonly MaterialSource[]> {
  try {
    const stored = await QCache.get('sx:matSources', MAX_AGE_MS, async () =>
      (await getDoc(doc(db, MATERIAL_SOURCES, 'default'))).data(),
    )
    const list = (stored as { sources?: MaterialSource[] } | undefined)?.sources
    if (list?.length) {
      sources = list
      keepOnDevice(MATERIAL_SOURCES, list)
      redraw()
    }
  } catch (error) {
    if (!sources.length) throw error
    console.warn('[material sources]', error)
  }
  return sources
}

export const loadMaterialSources = () =>
  loadSources().then(
    () => {},
    (error: unknown) => console.warn('[material sources]', error),
  )

/** From the server itself: the device's copy may be older than a factor that was changed a minute ago. */
export async function loadTscDrcFactors(): Promise<Required<TscFactors>> {
  try {
    const ref = doc(db, FACTORY_SETTINGS, TSC_FACTORS)
    const stored = (await getDocFromServer(ref).catch(() => getDoc(ref))).data() as TscFactors | undefined
    if (stored) {
      factors = { default: stored.default ?? USUAL_TSC_FACTOR, bySource: stored.bySource ?? {} }
      keepOnDevice(FACTORS, factors)
    }
  } catch (error) {
    console.warn('[TSC factors]', error)
  }
  return factors
}

const badges = {
  '': '',
  purchase: 'badge bg-warning-subtle text-warning-emphasis',
  toll: 'badge bg-info-subtle text-info-emphasis',
  company: 'badge bg-success-subtle text-success-emphasis',
}

export const getMaterialSources = () => sources

/** What makes DRC of the total solids of a source. */
export const getTscDrcFactor = (source?: string | null) => tscFactor(factors, source)

/** The source that a tank's own kind stands for. */
export const sourceOfTankType = (sourceType?: string) => sourceOfTank(sources, sourceType)

/** `style`: the class names of its badge. */
export function tankSourceInfo(tank?: { sourceType?: string } | null) {
  const { label, kind } = sourceBadge(sources, tank)
  return { label, style: badges[kind] }
}
