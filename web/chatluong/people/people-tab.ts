// People and competence: the personnel records around the table of assignments.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import { _capState, _dongBoStateChoModule } from '#chatluong/frame/page'
import { _dangTai } from '#chatluong/register-frame/registers'
import { assessments, profiles, requirements, trainings } from './people-books'
import { QlclHR } from './people-module'
import { renderStaff } from './staff/staff-table'

let loaded = false

export const view = () => html`<div id="adminSubTab1"></div>`

export async function open() {
  if (!loaded) _dangTai('adminSubTab1')
  await _capState()
  const reading = QlclHR.loadAll() // opened again it is there at once, and what is new comes behind it
  loaded ||= await reading
  _dongBoStateChoModule()
  await QlclHR.init()
  renderStaff()
  redraw()
}

export const prepare = () => Promise.all([profiles, requirements, trainings, assessments].map((book) => book.load()))
