// What the factory page says about itself: the factory it works for, what is made there, and how it writes dates,
// numbers and codes. Other pages that load factory modules have some or none of these names.
import { type Factory, type FactoryCode, factories, productsOf, shifts } from '#records/factories'
import type { HarvestRecord } from '#records/harvest'
import { BATCH_STAGES, STAGES } from '#records/production-stages'
import type { StoredDate } from '#records/values'
import { datedCode } from '#utils/codes'
import { addDays, showDay } from '#utils/dates'
import { escapeHtml, safeUrl } from '#utils/html'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { QCache } from './qcache'

const factoryOf = (code: string | undefined): Factory | undefined =>
  Object.hasOwn(factories, code ?? '') ? factories[code as FactoryCode] : undefined
const here = () => factoryOf(modules.currentFactory)

export interface FactoryProcess {
  icon: string
  /** Empty while no factory is chosen. */
  type: string
  /** The whole process in one line. */
  chain: string
}
const processes: Record<Factory['line'], FactoryProcess> = {
  'field-latex': {
    icon: '💧',
    type: 'Mủ nước',
    chain: 'Tiếp nhận → Xử lý → Tạo đông → Cán → Tạo hạt → Sấy → Ép bành → Bao gói',
  },
  centrifuge: {
    icon: '🌀',
    type: 'Mủ ly tâm',
    chain: 'Tiếp nhận → Pha loãng → Lắng → Ly tâm → Hoàn chỉnh → Trung chuyển → Tồn trữ → Xuất hàng',
  },
  coagulum: {
    icon: '🧱',
    type: 'Mủ tạp',
    chain: 'Tiếp nhận & phân loại → Ngăn lưu trữ → Gia công cơ học → Sấy → Ép bành → Bao gói',
  },
}
export const FACTORY_PROCESS = Object.fromEntries(
  Object.entries(factories).map(([code, { line }]) => [code, processes[line]]),
) as Record<FactoryCode, FactoryProcess>

export const SanxuatFactories = {
  getName: (code: string) => factoryOf(code)?.name ?? '',
  getShortName: (code: string) => factoryOf(code)?.shortName ?? '',
  getConfig: factoryOf,
  getProducts: productsOf,
  /** Factories share a reception area: the record names only that. */
  harvestAreaMatches: ({ wexDvcs }: Pick<HarvestRecord, 'wexDvcs'>, code: string) =>
    !!wexDvcs && wexDvcs.trim().toUpperCase() === factoryOf(code)?.area,
}

const SETTINGS_LIFETIME = 5 * 60_000

// ---- the factory that the page works for

export const getFactoryName = () => here()?.name ?? ''
export const getFactoryProcess = (): FactoryProcess =>
  FACTORY_PROCESS[modules.currentFactory as FactoryCode] ?? { icon: '🏭', type: '', chain: '' }
export const getFactoryProducts = () => productsOf(modules.currentFactory ?? '')
export const makesConcentrate = () => here()?.line === 'centrifuge'
/** Has it the monthly settlement of materials? */
export const settlesMaterials = () => makesConcentrate() && here()?.area === 'A01'
export const worksCoagulum = () => here()?.line === 'coagulum'

publish({
  SanxuatFactories,
  FACTORY_CONFIG: factories as Record<string, Factory>,
  FACTORY_PROCESS,
  SHIFT_CONFIG: shifts,
  STAGE_ORDER: STAGES,

  getFactoryName,
  getFactoryProcess,
  getFactoryProducts,
  _isLatexFactory: makesConcentrate,
  _isVALT: settlesMaterials,
  _factoryIsMuTap: worksCoagulum,

  getShiftGroupForStage: (stage: string): 'tiepnhan' | 'sanxuat' =>
    (BATCH_STAGES as readonly string[]).includes(stage) ? 'tiepnhan' : 'sanxuat',

  // ---- writing and showing
  formatNumber: (value: unknown) => showNumber(value),
  formatDate: (value: StoredDate) => showDay(value),
  formatDateVN: (day: string) => showDay(day) || day,
  _getPrevDateStr: (day: string) => addDays(day, -1),
  _getNextDateStr: (day: string) => addDays(day, 1),
  escapeHtml,
  escapeAttr: escapeHtml,
  safeUrl,
  generateCode: datedCode,
  /** Settings documents are read again after five minutes. */
  _QC: <Value>(key: string, read: () => Value | Promise<Value>) => QCache.get(key, SETTINGS_LIFETIME, read),
})

declare module '#utils/news' {
  interface News {
    /** The page works for another factory now. */
    factory: void
  }
}

/** Also for the traceability modules on the page. */
export const setCurrentFactory = (code: string) => publish({ currentFactory: code, currentEudrFactory: code })

declare module '#utils/modules' {
  interface Modules {
    generateCode: typeof datedCode
    /** The chosen factory, A1 to A4. */
    currentFactory: string
  }
}
