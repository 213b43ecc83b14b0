/*
 * Draws the inspections, with the sheet above them for those who may write.
 */
import { html, nothing } from 'lit-html'
import { inspections, ktLoadList } from '#giamsatmu/technique/list'
import { inspection, isSheetTyped, takeBack } from '#giamsatmu/technique/sheet'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'

export const view = () => html`${me.writes ? inspection() : nothing} ${inspections()}`
export async function open() {
  // Awaited first: the list is loaded only once this has succeeded.
  await takeBack()
  await ktLoadList()
}

askBeforeLeaving(isSheetTyped)
