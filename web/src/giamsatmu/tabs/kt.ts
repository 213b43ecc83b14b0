import { html, nothing } from 'lit-html'
import { inspections, ktLoadList } from '#giamsatmu/technique/list'
import { inspection } from '#giamsatmu/technique/sheet'
import { modules } from '#utils/modules'

export const view = () => html`${modules.__RO_ACTIVE__ ? nothing : inspection()} ${inspections()}`
export const open = ktLoadList
