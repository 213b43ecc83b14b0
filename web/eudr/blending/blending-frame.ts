// The board's start, its work date and the texts that follow the material of the chosen factory.
import { redraw, typed } from '#components/screens'
import type {} from '#eudr/page'
import { EudrToll } from '#eudr/toll/toll'
import type {} from '#eudr/toll/toll-delivery'
import { containerKindOf, factoryNow } from '#eudr/factories'
import { EudrSanLuongXe } from '#eudr/trucks/trucks'
import { today } from '#utils/dates'
import { whenIdle } from '#utils/page/idle'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import { tankStore } from './tank-store'
import { ensureAllDays, ensureDay, isHeld } from './tank-list'
import { followWorkDate, setWorkDate, workDate } from './work-day'

export const containerKind = () => containerKindOf(factoryNow())

/** Everybody who opens the form finds the trucks there; nobody waits for them. */
async function readAhead() {
  await whenIdle(3000)
  if (workDate && !modules.eudrIsPartner)
    EudrSanLuongXe.loadForDate(workDate).catch((error: Error) => console.warn('[Blending] xe:', error.message))
}

/** Names of partners and the like: the board comes without them first. */
function readAside(sources: unknown) {
  const plots = import('#eudr/plots/plots').then(({ EudrPlots }) => EudrPlots.ensureLoaded())
  const aside = [EudrToll, modules.EudrTollDelivery].map(async (one) => one?.ensureLoaded())
  void Promise.all([plots, ...aside, sources]).then(redraw, (error: Error) =>
    console.warn('[EUDR] blending aux load:', error.message),
  )
  void readAhead()
}

/** A season's tanks are too many to wait for; those of a partner are few. */
const readTanks = async (since?: number) => {
  if (modules.eudrIsPartner) await tankStore.ensureLoaded()
  else await (workDate ? ensureDay(workDate, since) : ensureAllDays(() => !workDate))
}

function show() {
  readTanks().then(redraw, redraw) // the board says what went wrong, with a retry
  redraw()
}

/** Reads the board's tanks as the server has them now; false when it does not answer. */
export const renewTanks = () =>
  modules.eudrIsPartner
    ? tankStore.taiMayChu().then(Boolean)
    : readTanks(Date.now()).then(
        () => true,
        () => false,
      )

// Production changes their status, too.
onChanged('tanks', () => {
  if (isHeld(workDate)) ensureDay(workDate || today(), Date.now()).catch(() => {}) // until the next read
})

export const boardFrame = {
  async init() {
    followWorkDate()
    const sources = modules.eudrIsPartner ? undefined : EudrToll._loadMatSources()
    await readTanks().catch(() => {}) // the board says so, with a retry
    redraw()
    void whenIdle(3000).then(() => readAside(sources))
  },

  /** For another factory. */
  applyMaterialUI: () => (workDate ? show() : redraw()),

  /** The factory's processing works on the same day. */
  onWorkDateChange() {
    setWorkDate(typed('blendingWorkDate').slice(0, 10))
    show()
    void readAhead()
    if (workDate) void modules.TabMES?.syncMesDate(workDate)
  },
  setWorkDate(date: string) {
    setWorkDate(String(date ?? '').slice(0, 10))
    show()
    void readAhead()
  },
  getWorkDate: () => workDate,
  clearWorkDate() {
    setWorkDate('')
    show()
  },

  /** Tanks and trucks as the server has them now. */
  async lamMoiNgay() {
    if (!(await renewTanks())) throw new Error('Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.')
    if (workDate) {
      await EudrSanLuongXe.loadForDate(workDate)
      await EudrSanLuongXe.load()
    }
    redraw()
  },
}
