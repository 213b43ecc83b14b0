// Processing partners: their records, the plots of the gardens that supply them, and the screening of those.
import type { SaveForm } from '#components/forms/save-form'
import { redraw } from '#components/screens'
import { APP_SETTINGS } from '#records/garden-map'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import type { PartnerPlot } from '#records/plots'
import { PARTNER_PLOTS, PARTNER_SCREENING, type ScreeningDocument } from '#records/screening'
import { type PartnerPlotsDocument, TOLL_PARTNERS, TOLL_POINTS, TOLL_RECEIPTS, type TollPartner } from '#records/toll'
import { auth } from '#utils/server/backend'
import { addDoc, collection, db, doc, getDoc, serverTimestamp, setDoc } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { FirestoreService } from '#utils/documents/firestore-service'
import { modules, publish } from '#utils/modules'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { byText } from '#utils/text'
import type { PartnerFeature } from './core/partner-plots'
import type {} from '#eudr/page'
import { isEqual } from '#utils/together/merge'

export type Partner = TollPartner & { id: string }
type OfForm = Pick<SaveForm<TollPartner>, 'shown' | 'idOf'>

const partners: Partner[] = []
let sources: MaterialSource[] = []
let loading: Promise<Partner[]> | undefined

/** By partner. A failed read is not kept. */
const files = new Map<string, Promise<{ features: PartnerFeature[] }>>()
const plots = new Map<string, Promise<PartnerPlot[]>>()
const verdicts = new Map<string, ScreeningDocument | undefined>()
/** Partners whose screening is running on this page. */
const running = new Set<string>()

/** The page begins without them. */
const partnerPlots = () => import('./core/partner-plots')

function kept<Value>(held: Map<string, Promise<Value>>, id: string, read: () => Promise<Value>): Promise<Value> {
  const known = held.get(id)
  if (known) return known
  const reading = read()
  held.set(id, reading)
  reading.catch(() => held.get(id) === reading && held.delete(id))
  return reading
}

/** After a write: the plots are made anew at the next question. */
function forget(id: string) {
  plots.delete(id)
  changed('partnerPlots', id)
}

async function readPartners() {
  try {
    // A partner's account may read its own record alone.
    const own = modules.eudrIsPartner && modules.eudrPartnerId
    const found = own
      ? [await FirestoreService.getDoc(TOLL_PARTNERS, own)].filter((one) => one !== null)
      : await FirestoreService.getDocs(TOLL_PARTNERS)
    partners.length = 0
    partners.push(...(found as unknown as Partner[]).sort(byText(({ name }) => name)))
    return partners
  } catch (error) {
    console.warn('[EUDR] toll load:', (error as Error).message)
    throw error
  }
}

function load(): Promise<Partner[]> {
  const mine = readPartners()
  loading = mine
  mine.catch(() => loading === mine && (loading = undefined))
  return mine
}

async function readFile(id: string): Promise<{ features: PartnerFeature[] }> {
  const stored = (await getDoc(doc(db, APP_SETTINGS, PARTNER_PLOTS + id))).data() as PartnerPlotsDocument | undefined
  if (!stored?.geojson) return { features: (stored?.features ?? []) as PartnerFeature[] }
  try {
    return { features: JSON.parse(stored.geojson) as PartnerFeature[] }
  } catch (error) {
    // The next upload mends it.
    console.warn('[EUDR] GeoJSON của đối tác hỏng:', id, (error as Error).message)
    return { features: [] }
  }
}

const MOST_CHARACTERS = 1_000_000
/** The store's limit for a document, with room for its other fields. */
const MOST_BYTES = 1_048_000

export const EudrToll = {
  /** Once the partners are there; a failure rejects, and the next call tries again. */
  ensureLoaded: (): Promise<Partner[]> => loading ?? load(),
  load,
  /** All, also those that were removed: what was processed for them still names them. */
  getPartners: (): readonly Partner[] => partners,
  getById: (id: string): Partner | undefined => partners.find((partner) => partner.id === id),
  nameOf: (id: string): string => EudrToll.getById(id)?.name || id || '',

  /** The partner's plots, in the order of its file. Its record must be there first (`ensureLoaded`). */
  getPlots: (id: string): Promise<PartnerPlot[]> =>
    kept(plots, id, async () => {
      const [{ features }, screened] = await Promise.all([EudrToll.getGeojson(id), EudrToll.loadWhisp(id)])
      if (!verdicts.has(id)) plots.delete(id) // the verdicts could not be read: tried again at the next question
      const { plotsOf } = await partnerPlots()
      return plotsOf(features, { ...EudrToll.getById(id), id }, screened?.results)
    }),

  getGeojson(id: string, fresh = false) {
    if (fresh) files.delete(id)
    return kept(files, id, () => readFile(id))
  },

  /** Plot codes that the partner's receipts and reception points name. */
  async usedCodes(id: string): Promise<Set<string>> {
    const where = [['tollPartnerId', '==', id]] as const
    const [receipts, points] = await Promise.all(
      [TOLL_RECEIPTS, TOLL_POINTS].map((name) => FirestoreService.getDocs(name, { where })),
    )
    const lists = [
      ...receipts!.map(({ plotCodes }) => plotCodes as string[] | undefined),
      ...points!.flatMap(({ phases }) => Object.values((phases ?? {}) as Record<string, string[]>)),
    ]
    return new Set(lists.flatMap((codes) => codes ?? []))
  },

  /** Takes the place of all plots of the partner. `changedFrom`: those that were edited, which must still be the stored ones. */
  async saveGeojson(id: string, features: readonly PartnerFeature[], changedFrom?: readonly PartnerFeature[]) {
    const [{ features: stored }, used] = await Promise.all([EudrToll.getGeojson(id, true), EudrToll.usedCodes(id)])
    if (changedFrom && !isEqual(changedFrom, stored))
      throw new Error('Lô của đối tác vừa được thay đổi ở máy khác. Đóng bảng này, mở lại rồi sửa.')
    const { plotPrefix, withCodes } = await partnerPlots()
    const named = withCodes(features, { prefix: plotPrefix(EudrToll.getById(id)), stored, used })
    const geojson = JSON.stringify(named)
    if (geojson.length > MOST_CHARACTERS || new TextEncoder().encode(geojson).length > MOST_BYTES)
      throw new Error('GeoJSON quá lớn (>1MB) — cần đơn giản hóa polygon hoặc chia nhỏ')
    const updatedAt = serverTimestamp()
    await setDoc(doc(db, APP_SETTINGS, PARTNER_PLOTS + id), { geojson, count: named.length, updatedAt })
    try {
      await setDoc(doc(db, TOLL_PARTNERS, id), { plotCount: named.length }, { merge: true })
    } catch (error) {
      // A partner's account may change its plots, but not its record.
      console.warn('[EUDR] plotCount skip:', (error as Error).message)
    }
    files.delete(id)
    const renewed = load() // plots are described by the partner's record
    forget(id)
    await renewed
  },

  /** Gives the partner's id. */
  async savePartner(fields: Partial<TollPartner>, id?: string, form?: OfForm): Promise<string> {
    if (id && form) {
      const { saveForm } = await import('#components/forms/save-form') // pages start without it
      await saveForm<TollPartner>({ at: doc(db, TOLL_PARTNERS, id), mine: fields, ...form })
    } else if (id) await setDoc(doc(db, TOLL_PARTNERS, id), fields, { merge: true })
    else id = (await addDoc(collection(db, TOLL_PARTNERS), { createdAt: serverTimestamp(), ...fields })).id
    const renewed = load()
    forget(id)
    await renewed
    return id
  },

  /** To a partner's account the company's list is closed, and its own record names its source. */
  ownSources: (): MaterialSource[] =>
    EudrToll.getPartners().map(({ id, name, materialSourceId, materialSourceName, materialSuffix = '' }) => ({
      id: materialSourceId || id,
      name: materialSourceName || name,
      suffix: materialSuffix,
      partnerId: id,
    })),

  /** The laboratory's material sources; without network those that this device knows. */
  async _loadMatSources(): Promise<readonly MaterialSource[]> {
    if (modules.eudrIsPartner) {
      await EudrToll.ensureLoaded()
      return EudrToll.ownSources()
    }
    sources = deviceValue<MaterialSource[]>(MATERIAL_SOURCES) ?? sources
    try {
      const stored = (await getDoc(doc(db, MATERIAL_SOURCES, 'default'))).data() as { sources?: MaterialSource[] }
      if (stored?.sources?.length) {
        sources = stored.sources
        keepOnDevice(MATERIAL_SOURCES, sources)
      }
    } catch (error) {
      console.warn('[EUDR] nguồn nguyên liệu:', (error as Error).message)
    }
    return sources
  },

  /** The stored verdicts of the partner's screening; undefined: none, or they could not be read. */
  async loadWhisp(id: string): Promise<ScreeningDocument | undefined> {
    if (verdicts.has(id)) return verdicts.get(id)
    try {
      const stored = (await getDoc(doc(db, APP_SETTINGS, PARTNER_SCREENING + id))).data()
      verdicts.set(id, stored as ScreeningDocument | undefined)
      return verdicts.get(id)
    } catch (error) {
      notify(`Chưa đọc được kết quả kiểm Whisp: ${(error as Error).message}`, 'warning')
      return undefined
    }
  },
  /** Somebody else may have had its plots screened since this page read them. */
  async readScreeningAnew(id: string) {
    const before = verdicts.get(id)?.summary?.checkedAt
    verdicts.delete(id)
    const now = await EudrToll.loadWhisp(id)
    if (now?.summary?.checkedAt === before) return
    files.delete(id)
    forget(id)
  },
  /** What of it is known on this page now. */
  screeningOf: (id: string) => ({ running: running.has(id), summary: verdicts.get(id)?.summary }),

  /** Has the partner's plots checked for deforestation: some minutes. */
  async runWhisp(id: string) {
    const { plotCount, name = id } = EudrToll.getById(id) ?? {}
    if (!plotCount) return notify('Đối tác chưa có GeoJSON lô', 'error')
    const question = `Gửi ${plotCount} lô của "${name}" tới Whisp kiểm vùng mất rừng?

Whisp là LỚP SÀNG LỌC (cờ rủi ro), KHÔNG phải phán quyết pháp lý. Quá trình ~1–5 phút.`
    if (modules.showConfirm && !(await modules.showConfirm(question))) return
    if (!auth.currentUser) return notify('Cần đăng nhập để chạy Whisp', 'error')
    notify('Đang gửi Whisp... (1–5 phút, đừng đóng tab)', 'info')
    running.add(id)
    redraw()
    try {
      const { screenPlots: screen, tellResult } = await import('#eudr/plots/screening-run')
      const answer = await screen(
        `partnerId=${encodeURIComponent(id)}`,
        () => 'Nguyên nhân: hàm không trả về nội dung (có thể chạy quá 540 giây)',
      )
      if (!answer) return
      verdicts.set(id, answer)
      forget(id)
      tellResult(answer.summary, {
        head: `✅ Kiểm tra Whisp XONG\n\nĐối tác: ${name}`,
        red: '⚠ Lô đỏ CẦN XÁC MINH (năm trồng/giấy tờ). Xem bản đồ: lô đỏ tô đỏ.',
        clear: 'Chưa phát hiện mất rừng sau 2020 — tất cả lô đạt.',
        short: (red, total) => `Whisp xong: ${red} lô ĐỎ / ${total} lô`,
      })
    } catch (error) {
      notify(`Lỗi gọi Whisp: ${(error as Error).message}`, 'error')
    } finally {
      running.delete(id)
      redraw()
    }
  },
}

publish({ EudrToll })
declare module '#utils/news' {
  interface News {
    /** This partner's record, plots or their verdicts were stored. */
    partnerPlots: string
  }
}
