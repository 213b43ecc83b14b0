// The carbon footprint's page: signs the person in, opens the data, and starts the shell.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { html } from 'lit-html'
import { empty, redraw, show } from '#components/screens'
import { khoiTaoApiNortaneGreen } from '#nortanegreen/api/api'
import { UserProfile } from '#profile/user-profile'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { auth } from '#utils/backend'
import { setCurrentUser, userName } from '#utils/current-user'
import { db, doc, getDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { Permissions } from '#utils/permissions'
import { whenSignedIn } from '#utils/signed-in'
import { frame } from './frame'
import { khiDoiDuLieu, khoiDong } from './shell'

async function signedIn({ uid, email }: User) {
  let record: Personnel | undefined
  try {
    record = (await getDoc(doc(db, PERSONNEL, uid))).data() as Personnel | undefined
  } catch (error) {
    console.error(error)
  }
  if (!record)
    return show('page', () =>
      empty(
        'Không đọc được hồ sơ nhân sự của tài khoản này.',
        html`<a href="">↻ Thử lại</a> <a href="/">← Trang chủ</a>`,
      ),
    )
  const user = setCurrentUser(uid, { email: email ?? '', ...record })
  UserProfile.init({ db, auth, getCurrentUser: () => modules.currentUser, onUpdated: redraw })
  Permissions.initFromUserData(user)
  await Permissions.loadPositionBasedRoles(db)
  Permissions.mergePositionRolesIntoCache()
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
