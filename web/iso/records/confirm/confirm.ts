// People confirm a record that was filled in online: who, in which role, when, and what its data were then.
import { html, nothing } from 'lit-html'
import { ask, askReason } from '#components/dialog'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { personLabel } from '#iso/names'
import { allPersonnel, recordOf } from '#iso/page'
import { checkCode } from '#iso/records/core/check-code'
import { noteInTrail, recordPlace } from '#iso/records/trail/entries'
import type { IsoRecord } from '#records/iso-records'
import { arrayUnion, db, serverTimestamp, writeBatch } from '#utils/db'
import { showDayTime, thisMoment } from '#utils/dates'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { whenSaved } from '#utils/documents/when-saved'

export function myName(): string {
  const person = allPersonnel.find(({ id }) => id === me.id)
  return (person && personLabel(person)) || me.record?.email || 'Người dùng'
}

/** Of the data that the person has seen. False while it waits on this device for the network. */
export function storeConfirmation({ id, formData }: IsoRecord, role: string): Promise<boolean> {
  const name = myName()
  const batch = writeBatch(db)
  batch.update(recordPlace(id), {
    signatures: arrayUnion({ uid: me.id, name, role, at: thisMoment().toISOString(), dataHash: checkCode(formData) }),
    updatedAt: serverTimestamp(),
    updatedBy: me.id,
  })
  noteInTrail(batch, id, { action: 'esign', fromName: name, comment: `Xác nhận điện tử với vai trò: ${role}` })
  return whenSaved(batch.commitLater())
}

export async function signRecordOnline(id: string) {
  const record = recordOf(id)
  if (!record || !me.writes) return
  const answer = await askReason('Bạn xác nhận hồ sơ này với vai trò gì?', {
    text: '(vd: Người thực hiện, Người kiểm tra, Trưởng phòng)',
    label: 'Vai trò',
    value: 'Người thực hiện',
    yes: 'Tiếp tục',
    optional: true,
  })
  if (answer === null) return
  const role = answer || 'Người xác nhận'
  const sure = await ask({
    title: `Xác nhận điện tử hồ sơ ${record.recordCode ?? ''}`,
    text: `Vai trò: ${role}
Người xác nhận: ${myName()}

App ghi lại danh tính, thời điểm và mã kiểm tra dữ liệu. Sau này nếu số liệu bị sửa, app sẽ báo là đã đổi sau khi ký.`,
    yes: 'Xác nhận',
  })
  if (!sure) return
  try {
    const sent = await storeConfirmation(record, role)
    showToast(`Đã xác nhận điện tử${sent ? '' : ` — trên máy này, sẽ gửi ${whenSent()}`}`, 'success')
    changed('recordConfirmations')
  } catch (error) {
    console.error(error)
    showToast(`Lỗi xác nhận: ${reasonOf(error)}`, 'error')
  }
}

export function rpSignaturesHtml({ signatures = [], formData }: IsoRecord) {
  if (!signatures.length) return nothing
  const now = checkCode(formData)
  return html`<section class="mt-3">
    <h3 class="h6">🖊️ Xác nhận điện tử</h3>
    <dl class="k-facts">
      ${signatures.map(
        ({ role, name, at, dataHash }) =>
          html`<dt>${role || 'Người xác nhận'}</dt>
            <dd>
              <b>${name}</b> · ${showDayTime(at)}
              ${
                dataHash && dataHash !== now
                  ? html`<div class="text-danger">⚠️ Dữ liệu đã thay đổi sau lần xác nhận này — cần xác nhận lại.</div>`
                  : nothing
              }
            </dd>`,
      )}
    </dl>
  </section>`
}

publish({ signRecordOnline, rpSignaturesHtml })
declare module '#utils/news' {
  interface News {
    /** Somebody has confirmed what a record of the management system says. */
    recordConfirmations: void
  }
}
