// How a document's findings are corrected while no AI service is set: each suggestion is put behind its passage.
import { scriptAnswers } from '#backend/outside/ai'
import { TU_CHINH_PROMPT } from '#kiemsoatvanban/corrections/core/prompt'

const reason = 'Máy chủ này chưa nối với dịch vụ AI: đề xuất được chép vào văn bản.'

scriptAnswers('kiemsoatvanban', ({ system, text = '' }) => {
  if (system !== TU_CHINH_PROMPT) return undefined
  const list = text.slice(text.lastIndexOf('===== DANH SÁCH ĐIỂM CẦN SỬA'))
  const edits = []
  const notDone = []
  for (const finding of list.split(/\n(?=#\d+ \[)/).slice(1)) {
    const item = parseInt(finding.slice(1))
    const [, passage = ''] = finding.split(/^ {2}Đoạn trong văn bản: "/m, 2)
    const find = passage.slice(0, Math.max(0, passage.search(/"$/m)))
    const suggestion = /^ {2}Đề xuất: (.+)$/m.exec(finding)?.[1]
    if (find && suggestion)
      edits.push({ items: [item], kind: 'insert_after', find, replace: ` (${suggestion})`, reason })
    else notDone.push({ item, why: 'Điểm này không kèm đoạn văn bản hoặc đề xuất.' })
  }
  return JSON.stringify({ edits, notDone })
})
