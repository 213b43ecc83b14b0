// The operator who places the goods on the market, and the parameters of the deforestation regulation.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { EudrCompliance } from '#eudr/compliance'
import { operatorOf } from '#eudr/operator'
import { EUDR_SETTINGS, type EudrOperator } from '#records/channels'
import { APP_SETTINGS } from '#records/garden-map'
import { db, doc, getDoc } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'

let loaded: EudrOperator | undefined

async function load(): Promise<EudrOperator> {
  let stored: Partial<EudrOperator> | undefined
  try {
    stored = (await getDoc(doc(db, APP_SETTINGS, EUDR_SETTINGS))).data()
  } catch (error) {
    console.warn('[EUDR] settings load:', (error as Error).message)
    return EudrSettings.get() // what was read before still holds
  }
  loaded = operatorOf(stored)
  EudrCompliance.setCutoffYear(loaded.cutoffYear)
  redraw()
  return loaded
}

export const EudrSettings = {
  load,
  get: () => loaded ?? operatorOf(null),
  /** Until then `get` gives the defaults: nobody may save those over what is stored. */
  isRead: () => !!loaded,
  /** Reads the settings the first time. */
  async init() {
    if (!loaded) await load()
  },
  /** Takes the fields as they were typed. Says whether they were saved. */
  async save(typed: Omit<EudrOperator, 'cutoffYear'> & { cutoffYear: string }): Promise<boolean> {
    const record: EudrOperator = {
      ...typed,
      cutoffYear: parseInt(typed.cutoffYear, 10) || EudrCompliance.DEFAULT_CUTOFF_YEAR,
    }
    const shown = EudrSettings.get()
    const isTyped = (name: string) => record[name as keyof EudrOperator] !== shown[name as keyof EudrOperator]
    let saved = record
    try {
      const { tellOfBoth } = await import('#utils/together/merged-members') // pages start without it
      await FirestoreService.transaction(async (read) => {
        const stored = await read(APP_SETTINGS, EUDR_SETTINGS)
        // A field that nobody has stored yet was shown with its default.
        if (stored) tellOfBoth({ shown, mine: record, stored: operatorOf(stored as Partial<EudrOperator>) })
        // What somebody else has changed since this page read the settings stays.
        const untouched = Object.entries(stored ?? {}).filter(([name]) => name in record && !isTyped(name))
        saved = { ...record, ...Object.fromEntries(untouched) }
        return [{ type: stored ? 'update' : 'create', collection: APP_SETTINGS, docId: EUDR_SETTINGS, data: saved }]
      })
    } catch (error) {
      console.error(error)
      showToast(`Lỗi lưu cài đặt: ${(error as Error).message}`, 'error')
      return false
    }
    loaded = operatorOf(saved)
    EudrCompliance.setCutoffYear(saved.cutoffYear)
    changed('cutOffYear')
    redraw()
    showToast('Đã lưu cài đặt EUDR!', 'success')
    return true
  },
}

publish({ EudrSettings })
declare module '#utils/news' {
  interface News {
    /** Plots must not have been forest after another year now: what is told of them names it. */
    cutOffYear: void
  }
}
