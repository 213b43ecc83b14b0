// One record that was filled in online, to read, above whatever is on the page.
import { openDialog } from '#components/dialog'
import { empty } from '#components/screens'
import { getPersonName } from '#iso/names'
import { allRecords, allTemplates } from '#iso/page'
import type { IsoRecord } from '#records/iso-records'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { html } from 'lit-html'
import { fmRenderView } from './online-form'

/** As it was when the record was saved; the oldest ones have only the name of their template. */
export const formOfRecord = ({ formSchema, formTemplateId }: IsoRecord) =>
  formSchema?.length ? formSchema : (allTemplates.find(({ id }) => id === formTemplateId)?.fields ?? [])

/** The filled-in form of a record. */
export function recordForm(record: IsoRecord) {
  const fields = formOfRecord(record)
  return fields.length && record.formData
    ? fmRenderView(fields, record.formData)
    : empty('Hồ sơ không có dữ liệu form.')
}

export function viewOnlineRecord(id: string) {
  const shown = allRecords.find((record) => record.id === id)
  if (!shown) return
  openDialog({
    title: `📋 ${shown.title ?? ''} (${shown.recordCode ?? ''})`,
    size: 'lg',
    leaveOutside: true,
    guard: false,
    body: () => {
      const record = allRecords.find((one) => one.id === id) ?? shown
      return html`<p class="text-secondary">
          Người điền: ${getPersonName(record.filledBy)} · ${showDay(record.filledAt)}
        </p>
        ${recordForm(record)}`
    },
  })
}

publish({ viewOnlineRecord })
