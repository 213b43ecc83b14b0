// What a page hands to the modules of field minutes, and what they have in common: names, rights, the way to store.
import { html, nothing } from 'lit-html'
import type { FertiliserMinutes, WorkMinutes } from '#records/field-minutes'
import { GARDEN_VISITS } from '#records/lot-visits'
import { nameOfPerson } from '#records/personnel'
import { visitEntry } from '#sanluong/visits/visit-entry'
import { newCode } from '#utils/codes'
import type { CurrentUser } from '#utils/current-user'
import { db, doc, type Firestore, runTransaction } from '#utils/db'
import type { FirebaseStorage } from '#utils/server/files'
import { tellBoth } from '#utils/together/both-told'
import { me } from '#utils/me'
import { merge } from '#utils/together/merge'
import { pointLabel } from '#utils/map/reception-points'

export interface MinutesHost {
  /** Id of the element to draw into. */
  el: string
  db: Firestore
  storage?: FirebaseStorage
  getCurrentUser: () => CurrentUser | null
  getDois: () => readonly { idphongban?: string; ten_doi?: string }[]
  getTos: () => readonly { idbophan?: string; idphongban?: string; ten_to?: string }[]
  isAdmin: () => boolean
}

export const hostPage: Omit<MinutesHost, 'el'> = {
  db,
  getCurrentUser: () => me.record ?? null,
  getDois: () => [],
  getTos: () => [],
  isAdmin: () => false,
}
/** Members that are missing stay as they were. */
export const joinHost = (context: Partial<MinutesHost>) =>
  Object.assign(hostPage, Object.fromEntries(Object.entries(context).filter(([, value]) => value !== undefined)))

export const teamName = (id: string | undefined) =>
  hostPage.getDois().find(({ idphongban }) => idphongban === id)?.ten_doi ?? ''
/** Behind the words "Đội sản xuất", which many names begin with. */
export const bareTeam = (name: string) => name.replace(/^đội\s+(sản\s+xuất|sx)\s+/i, '')
export const pointName = (id: string | undefined) =>
  id ? pointLabel(hostPage.getTos().find(({ idbophan }) => idbophan === id)?.ten_to || id) : ''

/** Who wrote minutes, and administrators. */
export const mayChangeMinutes = ({ createdBy }: { createdBy?: string }) =>
  hostPage.isAdmin() || (!!createdBy && createdBy === hostPage.getCurrentUser()?.id)
/** The server asks the same: a form that is filled in a garden without a network must not be refused in the evening. */
export const mayWriteMinutes = () => me.writes && (hostPage.isAdmin() || me.may('open.giamsatmu'))
/** In the place of the form. */
export const whyReadOnly = () =>
  mayWriteMinutes() || !me.writes
    ? nothing
    : html`<p class="alert alert-light border" role="status">
        Bạn chỉ xem được: phòng ban của bạn chưa được mở ứng dụng Giám sát thu hoạch mủ.
      </p>`

const authored = (createdAt: string) => {
  const user = hostPage.getCurrentUser()
  return { createdAt, createdBy: user?.id ?? '', createdByName: nameOfPerson(user) }
}

type AnyMinutes = FertiliserMinutes | WorkMinutes

/**
 * Stores a correction: what the form changed since it showed the minutes, on top of what stands there now. `derive`
 * makes the fields that follow from others. Answers the minutes as they are then.
 */
export async function storeCorrection<Kind extends AnyMinutes>(
  first: Kind,
  now: Partial<Kind>,
  derive: (merged: Kind, stored: Kind) => Partial<Kind>,
): Promise<Kind> {
  const place = doc(hostPage.db, GARDEN_VISITS, first.id)
  return runTransaction(hostPage.db, async (transaction) => {
    const found = await transaction.get(place)
    if (!found.exists()) throw new Error('Biên bản này vừa bị xoá trên máy khác.')
    const stored = found.data() as Kind
    const merged = merge<Kind>(
      { shown: first, mine: { ...first, ...now }, stored },
      { both: (path, versions) => path !== 'noiDung' && tellBoth(path, versions) }, // its words follow from the rest
    )
    const [shown, mine, theirs] = [first.photos ?? [], now.photos, stored.photos ?? []]
    if (mine) merged.photos = [...mine, ...theirs.filter((photo) => !shown.includes(photo) && !mine.includes(photo))]
    const { id, ...record } = { ...merged, ...derive(merged, stored), id: first.id }
    transaction.set(place, record)
    return { ...record, id } as unknown as Kind
  })
}

/**
 * Stores minutes in the page's list too, new or corrected. New ones wait on the device with their photos until the server
 * has them: false.
 */
export async function storeMinutes<Kind extends AnyMinutes>(
  held: { minutes: Kind[] },
  first: Kind | undefined,
  record: Omit<Kind, 'id' | keyof ReturnType<typeof authored>>,
  derive: Parameters<typeof storeCorrection<Kind>>[2],
  how: Parameters<typeof visitEntry.save>[1],
): Promise<boolean> {
  if (first) {
    const stored = await storeCorrection<Kind>(first, record as Partial<Kind>, derive)
    held.minutes = held.minutes.map((one) => (one.id === stored.id ? stored : one))
    return true
  }
  const made = { ...record, ...authored(record.updatedAt), id: newCode() } as unknown as Kind
  const sent = await visitEntry.save(made, how)
  held.minutes.push(made)
  return sent
}

/** Whoever leads a team does not accept its work; the server asks the same, also of those who belong to it. */
export const isOwnWork = (team: string | undefined, point?: string) =>
  !hostPage.isAdmin() && ((!!team && me.sees(`garden.doi:${team}`)) || (!!point && me.sees(`garden.to:${point}`)))
export const ownWorkNote = () =>
  hostPage.getDois().some(({ idphongban }) => isOwnWork(idphongban))
    ? html`<p class="text-secondary">
        Việc của đội bạn do tổ giám sát nghiệm thu, nên đội bạn không có trong danh sách.
      </p>`
    : nothing
