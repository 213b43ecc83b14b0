// Outlines that stay whatever colours the lots: planning projects, and the lots of one land-title book.
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { SanluongSoDat } from '#sanluong/land-titles/land-titles'
import { SanluongMap } from './lot-map'
import { mapParts, type ProjectBoundaries } from './map-layers'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { barButton } from './map-button'

/** The version keeps browsers from showing the boundaries of an earlier drawing. */
const FILE = '/geojson/ranh_duan.geojson?v=20260818'

/**
 * `file` outlives switching off, so the boundaries are fetched once and later presses draw them
 * from memory.
 */
const projects = { file: undefined as ProjectBoundaries | undefined, shown: false, loading: false }

/**
 * Failures go on to the caller; `finally` frees the button either way.
 */
async function readProjects() {
  projects.loading = true
  redraw()
  try {
    const response = await fetch(FILE)
    // `fetch` rejects only when no answer comes. A 404 is an answer, and has to be turned into an
    // error here.
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    return (await response.json()) as ProjectBoundaries
  } finally {
    projects.loading = false
    redraw()
  }
}

async function toggleRanhDA() {
  if (projects.shown) {
    SanluongMap.setRanhDuAn(null)
    projects.shown = false
    return redraw()
  }
  try {
    // Assigned only after a successful read, so a failed one is tried again at the next press.
    projects.file ??= await readProjects()
  } catch (error) {
    return showAlert(`Không tải được ranh dự án: ${(error as Error).message}`)
  }
  // Without a true answer the button stays off, but the file is kept for the next press.
  if (!SanluongMap.setRanhDuAn(projects.file)) return
  projects.shown = true
  redraw()
  const count = (level: string) =>
    projects.file!.features.filter(({ properties }) => properties?.tinCay === level).length
  notify(
    `Ranh dự án trích từ bản vẽ CAD: ${count('cao')} tin cậy cao (nét liền) · ${count('kha')} khá (nét đứt) · ${count('kiem')} cần người kiểm (nét chấm). Bấm vào ranh để xem điểm khớp.`,
    'info',
  )
}

let joining = false

async function toggleThuaOutline() {
  if (SanluongMap.hasThuaOutlines()) {
    SanluongMap.setThuaOutlines(false)
    return redraw()
  }
  joining = true
  redraw()
  try {
    // The books must be loaded before `clusters()` is asked for them.
    await SanluongSoDat.load()
    SanluongMap.setThuaOutlines(true, SanluongSoDat.clusters())
  } catch (error) {
    // Awaited, so the button stays disabled until the promise of the alert settles.
    await showAlert(`Không tải được sổ đất: ${(error as Error).message}`)
  } finally {
    joining = false
    redraw()
  }
}

// A function, so that label and state are read afresh at each call; `redraw` after a change is
// what makes them visible.
mapParts.projects = () =>
  barButton({
    id: 'mlRanhDA',
    label: projects.loading ? '⏳ Đang tải…' : '▢ Ranh dự án',
    on: projects.shown,
    press: toggleRanhDA,
    disabled: projects.loading,
  })
mapParts.parcels = () =>
  barButton({
    id: 'mlThuaOutline',
    label: joining ? '⏳ Đang gộp…' : '▢ Xem theo thửa',
    on: SanluongMap.hasThuaOutlines(),
    press: toggleThuaOutline,
    disabled: joining,
  })

publish({ toggleRanhDA, toggleThuaOutline })
