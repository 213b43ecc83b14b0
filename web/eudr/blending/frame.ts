// The board's start, its work date and the texts that follow the material of the chosen factory.
import { redraw, typed } from '#components/screens'
import type {} from '#eudr/page'
import type {} from '#eudr/plots'
import type {} from '#eudr/toll'
import type {} from '#eudr/toll-delivery'
import { containersOf } from '#eudr/factories'
import { EudrSanLuongXe } from '#eudr/trucks'
import { today } from '#utils/dates'
import { modules } from '#utils/modules'
import { store } from './store'

/** Empty: all days. */
let workDate = ''

export const factoryNow = () => modules.getEudrFactory?.() || modules.currentFactory || ''
export const containers = () => containersOf(factoryNow())

/** Everybody who opens the form finds the trucks there; nobody waits for them. */
function readAhead() {
  if (workDate && !modules.eudrIsPartner)
    EudrSanLuongXe.loadForDate(workDate).catch((error: Error) => console.warn('[Blending] xe:', error.message))
}

export const frame = {
  async init() {
    // Names of partners and the like: the board comes without them first.
    const aside: Promise<unknown>[] = [modules.EudrPlots, modules.EudrToll, modules.EudrTollDelivery].map(async (one) =>
      one?.ensureLoaded(),
    )
    if (!modules.eudrIsPartner) aside.push(Promise.resolve(modules.EudrToll?._loadMatSources()))
    void Promise.all(aside).then(redraw, (error: Error) => console.warn('[EUDR] blending aux load:', error.message))
    await store.ensureLoaded().catch(() => {}) // the board says so, with a retry
    workDate ||= today()
    readAhead()
    redraw()
  },

  /** The board's texts follow the factory at every drawing. */
  applyMaterialUI: redraw,

  /** The factory's processing works on the same day. */
  onWorkDateChange() {
    workDate = typed('blendingWorkDate').slice(0, 10)
    readAhead()
    redraw()
    if (workDate) void modules.TabMES?.syncMesDate(workDate)
  },
  setWorkDate(date: string) {
    workDate = String(date ?? '').slice(0, 10)
    readAhead()
    redraw()
  },
  getWorkDate: () => workDate,
  clearWorkDate() {
    workDate = ''
    redraw()
  },

  /** Tanks and trucks as the server has them now. */
  async lamMoiNgay() {
    const found = await store.taiMayChu()
    if (!found) throw new Error('Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.')
    if (workDate) {
      await EudrSanLuongXe.loadForDate(workDate)
      await EudrSanLuongXe.load()
    }
    redraw()
  },
}
