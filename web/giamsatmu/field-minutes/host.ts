// What this page hands to the modules of field work, which other pages show as well.
import { drawNow } from '#components/screens'
import { db } from '#utils/db'
import { storage } from '#utils/server/files'
import { me } from '#utils/me'
import { DOIS, TOS } from '#giamsatmu/page'

export function hostOf(el: string) {
  drawNow() // the tab with the element that the module fills
  return {
    el,
    db,
    storage,
    getCurrentUser: () => me.record ?? null,
    getDois: () => DOIS,
    getTos: () => TOS,
    isAdmin: () => me.isAdmin,
  }
}
