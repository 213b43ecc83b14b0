// The factory's material sources, and the factor that makes DRC of the total solids of each.
import { redraw } from '#components/screens'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { FACTORY_SETTINGS, TSC_FACTORS } from '#records/shift-schedules'
import { sourceBadge, sourceOfTank, tscFactor, type TscFactors, USUAL_FACTOR } from '#sanxuat/batches/core/batch-tanks'
import { db, doc, getDoc, getDocFromServer } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { QCache } from '#utils/qcache'

const FRESH = 300_000
const FACTORS = 'sanxuat_tsc_drc_factors'

const kept = deviceValue<MaterialSource[]>(MATERIAL_SOURCES)
let sources: MaterialSource[] = Array.isArray(kept) ? kept : []
let factors: Required<TscFactors> = { default: USUAL_FACTOR, bySource: {}, ...deviceValue<TscFactors>(FACTORS) }

async function loadMaterialSources() {
  try {
    const stored = await QCache.get('sx:matSources', FRESH, async () =>
      (await getDoc(doc(db, MATERIAL_SOURCES, 'default'))).data(),
    )
    const list = (stored as { sources?: MaterialSource[] } | undefined)?.sources
    if (!list?.length) return
    sources = list
    keepOnDevice(MATERIAL_SOURCES, list)
    redraw()
  } catch (error) {
    console.warn('[material sources]', error)
  }
}

/** From the server itself: the device's copy may be older than a factor that was changed a minute ago. */
async function loadTscDrcFactors(): Promise<Required<TscFactors>> {
  try {
    const ref = doc(db, FACTORY_SETTINGS, TSC_FACTORS)
    const stored = (await getDocFromServer(ref).catch(() => getDoc(ref))).data() as TscFactors | undefined
    if (stored) {
      factors = { default: stored.default ?? USUAL_FACTOR, bySource: stored.bySource ?? {} }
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

/** Joined into `TabMES`. */
export const materialSources = {
  loadMaterialSources,
  getMaterialSources: () => sources,
  loadTscDrcFactors,
  getTscDrcFactor: (source?: string | null) => tscFactor(factors, source),
  _matSourceFromTankSource: (sourceType?: string) => sourceOfTank(sources, sourceType),
  /** `style`: the class names of its badge. */
  _tankSourceInfo(tank?: { sourceType?: string } | null) {
    const { label, kind } = sourceBadge(sources, tank)
    return { label, style: badges[kind] }
  },
}
