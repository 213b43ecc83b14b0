// The bulletin of a person's group: what is new in the figures and in the open work, made when somebody asks for it.
import { ASSISTANT_LOG, type LoggedQuestion } from './records'
import { YIELD_STATE, type YieldState } from '#records/yield-tables'
import { closingDay } from '#sanluong/yield/core/closing-day'
import { type Bulletin, type NewItems, type NewsItem, answerBlock } from '#utils/assistant/protocol'
import { addDays, daysFrom, showDay, timeNow, today } from '#utils/dates'
import { mean, round, showNumber, sum } from '#utils/numbers'
import type { AssistantUser } from './access'
import { teamDays } from './tools'
import { workFor } from './work'

/** A day's yield that is so many percent off its week is worth a word. */
const REMARKABLE_PERCENT = 10

const groupOf = ({ level, tenPhong }: AssistantUser) => (level === 'congty' ? 'Ban lãnh đạo' : tenPhong)

async function yields(who: AssistantUser) {
  if (!who.groups.includes('vuon')) return undefined
  const { asOf = '', computedAt } = who.backend.documents.get<YieldState>(YIELD_STATE) ?? {}
  const day = closingDay(asOf, computedAt)
  if (!day) return undefined
  const days = daysFrom(addDays(day, -7), day)
  const records = await teamDays(who, days[0]!, day)
  const totals = days.map((one) => round(sum(records.flatMap(({ ngay, tong }) => (ngay === one ? [tong] : [])))))
  const before = mean(totals.slice(0, -1)) ?? 0
  const last = totals.at(-1)!
  return { day, days, totals, last, change: before ? round(((last - before) / before) * 100) : 0 }
}

/** Each line stands for one thing that is new; the key changes with them. */
async function newsFor(who: AssistantUser) {
  const news: NewsItem[] = []
  const found = await yields(who)
  if (found?.last) {
    const { day, last, change } = found
    const versus = change ? `, ${change > 0 ? 'tăng' : 'giảm'} ${Math.abs(change)}% so với 7 ngày trước` : ''
    const muc = change <= -REMARKABLE_PERCENT ? 'cao' : 'thuong'
    news.push({ chu: `Sản lượng ${showDay(day)}: ${showNumber(last, 0)} kg quy khô${versus}.`, muc })
  }
  const fresh = workFor(who).ds.filter(({ trangThai, soNgay }) => trangThai === 'mo' && soNgay < 2)
  for (const { tieuDe, donVi, so } of fresh) news.push({ chu: `${tieuDe} — ${donVi} (${so}).`, muc: 'cao' })
  const khoa = [who.level, who.phong, found?.day, ...fresh.map(({ id }) => id)].join('|')
  return { diem: news, khoa, found }
}

const slot = () => (timeNow() < '12:00' ? 'sáng' : 'chiều')

export async function bulletin(who: AssistantUser): Promise<Bulletin> {
  const { diem, khoa, found } = await newsFor(who)
  if (!diem.length) return { coBanTin: false, ly: 'Hôm nay chưa có tin mới cho nhóm của anh/chị.' }
  const chart = found?.last
    ? answerBlock('chart', {
        loai: 'cot',
        tieuDe: 'Sản lượng 8 ngày gần nhất',
        donVi: 'kg quy khô',
        nhan: found.days.map((day) => showDay(day).slice(0, 5)),
        day: [{ ten: 'Quy khô', so: found.totals }],
      })
    : ''
  const lines = diem.map(({ chu, muc }) => `- ${muc === 'cao' ? '⚠ ' : ''}${chu}`)
  return { coBanTin: true, ngay: today(), nhom: groupOf(who), khung: slot(), noiDung: lines.join('\n') + chart, khoa }
}

export async function newItems(who: AssistantUser): Promise<NewItems> {
  const { documents } = who.backend
  const { diem, khoa } = await newsFor(who)
  const [last] = documents.list<LoggedQuestion>(ASSISTANT_LOG, {
    where: [['uid', '==', who.uid]],
    orderBy: ['at', 'desc'],
    limit: 1,
  })
  return {
    tin: diem.length ? { so: diem.length, khoa, nhom: groupOf(who), khung: slot(), diem } : null,
    moi: {
      homNay: today(),
      lanHoiCuoi: last?.data.ngay ?? '',
      soCauCaiThien: documents.count(ASSISTANT_LOG, { where: [['daXuLy', '==', true]] }),
    },
  }
}
