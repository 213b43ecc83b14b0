import { html, nothing } from 'lit-html'
import { inspections, ktLoadList } from '#giamsatmu/technique/list'
import { inspection, isSheetTyped } from '#giamsatmu/technique/sheet'
import { askBeforeLeaving } from '#utils/leaving'
import { modules } from '#utils/modules'

export const view = () => html`${modules.__RO_ACTIVE__ ? nothing : inspection()} ${inspections()}`
export const open = ktLoadList

askBeforeLeaving(isSheetTyped)
