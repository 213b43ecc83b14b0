// Indexes that would help the pages' queries: made one after the other, while people go on working.
import { briefly, storesNothing } from '#backend/disk'
import type { WantedIndex } from './contract'

const most = 200

export class Wishes {
  private readonly wishes = new Map<string, WantedIndex>()
  private isBusy = false

  constructor(private readonly make: (wanted: WantedIndex) => Promise<void>) {}

  note(wanted: WantedIndex) {
    if (this.wishes.size >= most || storesNothing()) return
    this.wishes.set(JSON.stringify(wanted), wanted)
    if (!this.isBusy) void this.work()
  }

  private async work() {
    this.isBusy = true
    for (const [key, wanted] of this.wishes) {
      await this.make(wanted).catch((error: unknown) => {
        console.warn('An index could not be made:', briefly(error)) // the lists come more slowly
      })
      this.wishes.delete(key)
    }
    this.isBusy = false
  }
}
