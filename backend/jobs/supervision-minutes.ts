// Supervision minutes: completed by their last signature, whichever way it was given, and those who have to sign are told.
import { sendPush } from '#backend/outside/push'
import type { Backend } from '#backend/services'
import { bbChuKyDu, bbDanhSachKy, signatureOf } from '#giamsatmu/minutes/core/rights'
import { SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { showDay } from '#utils/dates'
import { daily, onWrite } from './index'

const waitFor = (minutes: SupervisionMinutes) => [
  ...new Set(
    bbDanhSachKy(minutes)
      .filter((row) => !signatureOf(minutes, row))
      .map(({ uid }) => uid),
  ),
]

const remind = (backend: Backend, id: string, minutes: SupervisionMinutes, to: string[]) =>
  sendPush(backend, {
    to,
    title: 'Biên bản giám sát chờ ký',
    body: `${minutes.soBienBan || minutes.maBienBan || id} · ${showDay(minutes.ngay)} · ${minutes.doiTen}`,
    data: { type: 'giamsat_ky' },
  })

onWrite(SUPERVISION_MINUTES, ({ backend, path, id, before, after }) => {
  const minutes = after as unknown as SupervisionMinutes | null
  if (minutes?.trangThai !== 'choKy') return
  if (bbChuKyDu(minutes)) return void backend.documents.update(path, { trangThai: 'hoanThanh' })
  if (before?.trangThai === 'nhap')
    return remind(
      backend,
      id,
      minutes,
      waitFor(minutes).filter((uid) => uid !== minutes.xacNhan?.uid),
    )
})

/** Every morning, for as long as a signature is missing. */
daily('minutes to sign', '07:00', async (backend) => {
  const waiting = backend.documents.list<SupervisionMinutes>(SUPERVISION_MINUTES, {
    where: [['trangThai', '==', 'choKy']],
  })
  for (const { id, data } of waiting) await remind(backend, id, data, waitFor(data))
})
