// `SanluongVeTinh`: the lots coloured by their canopy, as satellites see it.
import { SanluongMap } from '#sanluong/map/lot-map'
import '#sanluong/map/signs.css'
import { html, nothing, svg } from 'lit-html'
import { showAlert } from '#components/dialog'
import type { Plot } from '#records/plots'
import { CANOPY_STATE, type CanopyState, LOT_CANOPY, type LotCanopy } from '#records/satellite'
import { collection, db, doc, getDoc } from '#utils/db'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { readWhole } from '#utils/lists/whole-collection'
import { BARE_LIMIT, chartPoints, chartSize, FILLED_CATEGORIES, chartHeight, OUTLINED_CATEGORIES } from './core/canopy'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { openScenes, pictureShown } from './satellite-scenes'
import { endingTheme } from './satellite-theme'

/**
 * A reading serves for 30 minutes; the next nap after that reads again.
 */
const MAX_AGE_MS = 30 * 60_000

/**
 * One reading, replaced as a whole: lots is keyed by lotKeyNow of the record's code, and at is the
 * time in milliseconds when the reading was complete.
 */
interface Held {
  lots: Map<string, LotCanopy>
  state: CanopyState | undefined
  at: number
}
let held: Held | undefined
/**
 * The reading under way, shared by calls that overlap; undefined while none runs.
 */
let running: Promise<Held> | undefined

async function read(): Promise<Held> {
  // A failed reading of the lots rejects, while a failed reading of the state gives undefined,
  // which merely costs the title its date.
  const [found, state] = await Promise.all([
    readWhole(collection(db, LOT_CANOPY)),
    getDoc(doc(db, CANOPY_STATE)).then(
      (one) => one.data() as CanopyState | undefined,
      () => undefined,
    ),
  ])
  // A record without ma has no code to be keyed by. Of two records with the same key the later one
  // stays.
  const records = found.map(({ data }) => data as LotCanopy).filter(({ ma }) => ma)
  return { lots: new Map(records.map((record) => [lotKeyNow(record.ma), record])), state, at: Date.now() }
}

/**
 * Answers the held reading while it is fresh, else waits for a new one; a forced call during a
 * running reading joins that one. When the reading fails, the await throws before held is
 * replaced, so the older reading stays, and running is cleared so that the next call tries again.
 */
async function nap(force = false) {
  if (held && !force && Date.now() - held.at < MAX_AGE_MS) return held
  running ??= read().finally(() => (running = undefined))
  held = await running
  return held
}

/**
 * Both sides go through lotKeyNow, so different spellings of a code meet. Undefined for a lot
 * without a record, and also before the first reading.
 */
const recordOf = ({ loCode, code }: Plot) => held?.lots.get(lotKeyNow(loCode || code))

// ---- the theme

let theme: ReturnType<typeof endingTheme> | undefined

/**
 * Title and categories are settled at this call, so it has to run again when the reading or the
 * shown picture changes; keyOf looks into held whenever it is asked.
 */
function _apTheme() {
  const until = held?.state?.denNgay
  const keyOf = (plot: Plot) => {
    const record = recordOf(plot)
    return record ? record.trangThai || 'chua_du' : '—'
  }
  const title = `🛰 Vệ tinh — tán vườn cây${until ? ` (ảnh đến ${showDay(until)})` : ''}`
  theme?.apply(title, keyOf, pictureShown() ? OUTLINED_CATEGORIES : FILLED_CATEGORIES)
}

async function banDo() {
  try {
    await nap()
  } catch (error) {
    return showAlert(`Không đọc được số liệu vệ tinh: ${(error as Error).message}`)
  }
  // Wrapped once and kept: each further wrapping would put another layer around the map's
  // operations.
  theme ??= endingTheme(SanluongMap)
  _apTheme()
  SanluongMap.setPopupExtra(popup)
  // Applies the theme again only while it is still ours; otherwise a late answer from the scenes
  // would paint over the layer chosen since.
  void openScenes(() => theme?.active && _apTheme())
}

// ---- the block in a lot's popup

const index = (value: number | undefined) => showNumber(value, 2)

function popup(plot: Plot) {
  const record = recordOf(plot)
  if (!record) return html`<div class="sl-pop-sl">🛰 Chưa có số liệu vệ tinh cho lô này.</div>`
  const { trangThai = '', hienTai, anhMoiNhat, moc, soHienTrang = '', xacMinh } = record
  // An empty trangThai counts as chua_du, as in the theme; one that the categories do not know
  // gets the look of '—'.
  const { label, color } = FILLED_CATEGORIES[trangThai || 'chua_du'] ?? FILLED_CATEGORIES['—']!
  // The book contradicts the picture, for example mat_tan beside KD1. The warning gives way to a
  // verified result where xacMinh has one.
  const felled = (trangThai === 'mat_tan' || trangThai === 'trong') && soHienTrang.startsWith('KD')
  return html`<div class="sl-pop-sl">
    🛰 Vệ tinh: <b class="sl-ve-chip" style="border-color:${color}">${label}</b>
    <div>
      Chỉ số xanh hiện tại <b>${index(hienTai)}</b>${anhMoiNhat ? ` (ảnh ${showDay(anhMoiNhat)})` : ''}${
        moc === undefined ? '' : ` · 2–7 tháng trước ${index(moc)}`
      }
    </div>
    ${
      xacMinh?.ketQua
        ? html`<div class="alert alert-success p-1 mb-1">
            ✔ Đã xác minh ${showDay(xacMinh.ngay)}${xacMinh.nguon ? ` (${xacMinh.nguon})` : ''}: ${xacMinh.ketQua}
          </div>`
        : felled
          ? html`<div class="text-danger">⚠ Sổ hiện trạng vẫn ghi “${soHienTrang}” — nên cập nhật nếu lô đã chặt.</div>`
          : nothing
    }
    ${chart(record)}
    <small class="text-secondary">
      0 = đất trống · ~0,85 = tán cao su dày. Vệ tinh không phát hiện được sâu bệnh.
    </small>
  </div>`
}

function chart({ obs }: LotCanopy) {
  const points = chartPoints(obs)
  if (!points) return nothing
  const { width, height } = chartSize
  const limit = chartHeight(BARE_LIMIT)
  return html`<svg
      class="sl-ve-chart"
      viewBox="0 0 ${width} ${height}"
      role="img"
      aria-label="Chỉ số xanh trong một năm"
    >
      <line x1="4" x2=${width - 4} y1=${limit} y2=${limit} stroke="#fca5a5" stroke-dasharray="4 3" />
      <polyline points=${points.map(({ x, y }) => `${x},${y}`).join(' ')} fill="none" stroke="#9ca3af" />
      ${points.map(
        ({ d, v, x, y }) =>
          svg`<circle cx=${x} cy=${y} r="1.8" fill=${v < BARE_LIMIT ? '#dc2626' : '#16a34a'}>
            <title>${showDay(d)}: ${index(v)}</title>
          </circle>`,
      )}
    </svg>
    <div class="sl-ve-days">
      <span>${showDay(points[0]!.d)}</span><span>— đỏ đứt: ngưỡng mất tán 0,45 —</span
      ><span>${showDay(points.at(-1)!.d)}</span>
    </div>`
}

export const SanluongVeTinh = { banDo, nap, popup }

publish({ SanluongVeTinh })
