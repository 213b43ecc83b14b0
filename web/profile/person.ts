// How a person is shown to themselves: name, picture, and the names of what their record holds as ids.
import type { Auth } from 'firebase/auth'
import type { FirebaseStorage } from 'firebase/storage'
import { html } from 'lit-html'
import { type Personnel, nameOfPerson } from '#records/personnel'
import type { ProfileChange } from '#records/profile-changes'
import type { CurrentUser } from '#utils/current-user'
import { db, doc, type Firestore, getDoc, serverTimestamp } from '#utils/db'
import { safeUrl } from '#utils/html'

/** Pages add the names of department, position and team to their current user, or leave the ids. */
export interface Me extends Omit<Partial<CurrentUser>, 'role'> {
  role?: string
  /** What the read-only guard has covered. */
  _realRole?: string
  isAuditor?: boolean
  departmentName?: string
  positionName?: string
  teamName?: string
}

/** What a page tells the account menu. */
export interface ProfileOptions {
  /** The suite's own, unless the page names others. */
  db?: Firestore
  auth?: Auth
  storage?: FirebaseStorage
  /** Asked at each opening; else the page-wide `currentUser`. */
  getCurrentUser?: () => Me | null | undefined
  /** After the person's record was changed in place. */
  onUpdated?: () => void
  /** The page's own sign-out, `sure` where the person was asked already; without it the device signs out and returns to the portal. */
  onLogout?: (sure?: boolean) => void
}

export type ProfileHost = Required<Pick<ProfileOptions, 'db' | 'auth' | 'getCurrentUser'>> & ProfileOptions

/** The picture, or the first letter of the name. */
export const avatar = (name: string, photo: string | undefined, size = '2.4rem') =>
  photo
    ? html`<img class="k-avatar" style="width:${size};height:${size}" src=${safeUrl(photo)} alt="" />`
    : html`<span class="k-avatar" style="width:${size};height:${size};font-size:calc(${size} * .42)" aria-hidden="true"
        >${name.slice(0, 1).toUpperCase() || '?'}</span
      >`

const catalogs = { department: 'categoryDepartments', position: 'categoryPositions', team: 'categoryTeams' } as const
type Place = keyof typeof catalogs

const found = new Map<string, Promise<string>>()

/** The record holds the id of the catalog entry; older records hold the name itself. */
async function look(place: Place, id: string): Promise<string> {
  const key = `${catalogs[place]}/${id}`
  if (!id || id.includes('/')) return id
  if (!found.has(key))
    found.set(
      key,
      getDoc(doc(db, key)).then((entry) => (entry.get('name') as string | undefined) || id),
    )
  try {
    return await found.get(key)!
  } catch {
    found.delete(key)
    return id
  }
}

export async function placeName(me: Me, place: Place): Promise<string> {
  const id = me[place] ?? ''
  const known = me[`${place}Name`]
  if (known) return known
  const main = (me.assignments as Personnel['assignments'])?.find((one) => id && one[`${place as 'position'}Id`] === id)
  return main?.[`${place as 'position'}Name`] || look(place, id)
}

/** The entry that every change of one's own data leaves. */
export const changeEntry = (me: Me, changes: ProfileChange['changes']) => ({
  userId: me.id!,
  userName: nameOfPerson(me),
  changedAt: serverTimestamp(),
  source: 'self' as const,
  changes,
})
