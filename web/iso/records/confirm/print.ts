// A record that was filled in online goes to the printer as it is stored now.
import { reasonOf } from '#utils/reason'
import { printInFrame } from '#components/print/print-frame'
import { showToast } from '#components/toast'
import { getPersonName } from '#iso/names'
import { docOf } from '#iso/page'
import { recordPaper } from '#iso/records/core/paper'
import { formOfRecord } from '#iso/records/form/record-view'
import { recordPlace } from '#iso/records/trail/entries'
import type { IsoRecord } from '#records/iso-records'
import { getDocFromServer } from '#utils/db'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'

export async function printRecord(id: string) {
  try {
    const found = await getDocFromServer(recordPlace(id))
    if (!found.exists()) return showToast('Không tìm thấy hồ sơ', 'error')
    const record = { ...found.data(), id } as IsoRecord
    const parent = docOf(record.documentId)
    printInFrame(
      'recordPrint',
      recordPaper(record, formOfRecord(record), {
        company: settings.companyName,
        parent: parent ? `${parent.docCode} — ${parent.title}` : '',
        nameOf: getPersonName,
      }),
    )
  } catch (error) {
    console.error('[print]', error)
    showToast(`Không in được: ${reasonOf(error)}`, 'error')
  }
}

publish({ printRecord })
