// The carbon footprint's page: signs the person in, opens the data, and starts the shell.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { show } from '#components/screens'
import { startPage } from '#profile/start'
import type { CurrentUser } from '#utils/current-user'
import { db } from '#utils/db'
import { me } from '#utils/me'
import { Permissions } from '#utils/account/permissions'

/** The engine comes while the person's record is read. */
const behind = () => Promise.all([import('#nortanegreen/api/api'), import('./frame'), import('./shell')])

let loading: ReturnType<typeof behind>

async function open(user: CurrentUser) {
  await Permissions.loadPositionBasedRoles(db)
  Permissions.mergePositionRolesIntoCache()
  const [{ khoiTaoApiNortaneGreen }, { frame }, { khiDoiDuLieu, khoiDong }] = await loading
  khoiTaoApiNortaneGreen({
    firestore: db,
    nguoi: me.name,
    vaiTro: user.isAdmin && user.role !== 'auditor' ? 'admin' : user.role,
    capRieng: Permissions.getAppRights('nortanegreen'),
    uid: user.uid,
    khiDoiDuLieu,
  })
  show('page', frame)
  await khoiDong()
}

startPage({
  meanwhile: () => (loading = behind()).catch(() => {}), // told when the page opens
  open,
  onlyStaff: true,
})
