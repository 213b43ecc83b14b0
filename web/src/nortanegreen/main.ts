// The carbon footprint's page: signs the person in, opens the data, and starts the shell.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { reasonOf } from '#components/dialog'
import { noRecord } from '#components/no-record'
import { failure, redraw, show } from '#components/screens'
import { UserProfile } from '#profile/user-profile'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { auth } from '#utils/backend'
import { setCurrentUser, userName } from '#utils/current-user'
import { db, doc, getDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/permissions'
import { whenSignedIn } from '#utils/signed-in'

/** The engine comes while the person's record is read. */
const behind = () => Promise.all([import('#nortanegreen/api/api'), import('./frame'), import('./shell')])

async function signedIn({ uid, email }: User) {
  const loading = behind()
  loading.catch(() => {}) // told below
  let record: Personnel | undefined
  try {
    record = (await getDoc(doc(db, PERSONNEL, uid))).data() as Personnel | undefined
  } catch (error) {
    console.error(error)
  }
  if (!record) return show('page', noRecord)
  const user = setCurrentUser(uid, { email: email ?? '', ...record })
  UserProfile.init({ db, auth, getCurrentUser: () => modules.currentUser, onUpdated: redraw })
  Permissions.initFromUserData(user)
  await Permissions.loadPositionBasedRoles(db)
  Permissions.mergePositionRolesIntoCache()
  let parts: Awaited<typeof loading>
  try {
    parts = await loading
  } catch (error) {
    return show('page', () => failure('Không mở được trang.', reasonOf(error), () => location.reload()))
  }
  const [{ khoiTaoApiNortaneGreen }, { frame }, { khiDoiDuLieu, khoiDong }] = parts
  khoiTaoApiNortaneGreen({
    firestore: db,
    nguoi: userName(),
    vaiTro: record.isAdmin && record.role !== 'auditor' ? 'admin' : record.role,
    capRieng: Permissions.getAppRights('nortanegreen'),
    uid,
    khiDoiDuLieu,
  })
  show('page', frame)
  await khoiDong()
}

whenSignedIn(signedIn)
