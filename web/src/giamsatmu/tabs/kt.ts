import { html, nothing } from 'lit-html'
import { inspections, ktLoadList } from '#giamsatmu/technique/list'
import { inspection, isSheetTyped, takeBack } from '#giamsatmu/technique/sheet'
import { askBeforeLeaving } from '#utils/leaving'
import { modules } from '#utils/modules'

export const view = () => html`${modules.__RO_ACTIVE__ ? nothing : inspection()} ${inspections()}`
export async function open() {
  await takeBack()
  await ktLoadList()
}

askBeforeLeaving(isSheetTyped)
