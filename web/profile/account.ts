// Who is signed in, in the top bar, with the account menu of the whole suite: with the ids by which others find its parts.
import { userChip } from '#components/page/frame'
import { redraw } from '#components/screens'
import { me } from '#utils/me'
import { toggleMenu, UserProfile } from './user-profile'
import { auth } from '#utils/server/backend'
import type {} from '#utils/current-user'
import { db } from '#utils/db'
import { safeUrl } from '#utils/html'
import { modules, publish } from '#utils/modules'
import { signOutHere } from '#utils/account/sign-out'

/** `duty`: behind the name, where the page says it. */
export function accountChip(duty?: string) {
  const { photoUrl } = me.record ?? {}
  return userChip({ name: me.name || 'User', role: duty, photo: photoUrl && safeUrl(photoUrl), onClick: toggleMenu })
}

export async function logout() {
  await signOutHere()
  location.assign('/')
}

/** Once per page. */
export function mountProfile() {
  if (modules._userProfileMounted) return
  UserProfile.init({ db, auth, getCurrentUser: () => me.record, onUpdated: redraw, onLogout: logout })
  publish({ _userProfileMounted: true })
}
