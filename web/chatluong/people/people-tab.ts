// People and competence: the personnel records around the table of assignments.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { loadMissingLists, publishLists } from '#chatluong/frame/page'
import { showLoading } from '#chatluong/register-frame/registers'
import { assessments, profiles, requirements, trainings } from './people-books'
import { QlclHR } from './people-module'
import { renderStaff } from './staff/staff-table'

let loaded = false

export const view = () => html`<div id="adminSubTab1"></div>`

export async function open() {
  if (!loaded) showLoading('adminSubTab1')
  await loadMissingLists()
  const reading = QlclHR.loadAll() // opened again it is there at once, and what is new comes behind it
  loaded ||= await reading
  publishLists()
  await QlclHR.init()
  renderStaff()
  redraw()
}

export const prepare = () => Promise.all([profiles, requirements, trainings, assessments].map((book) => book.load()))
