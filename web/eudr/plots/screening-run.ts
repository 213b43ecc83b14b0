// A run of the deforestation screening: the server reads the plots itself and has them screened, for some minutes.
import type { ScreeningDocument } from '#records/screening'
import { fetchFunction } from '#utils/server/functions'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'

/** `scope`: "scope=company" or "partnerId=…". Undefined: it failed, and the person was told why. */
export async function screenPlots(
  scope: string,
  noCause: (status: number) => string,
): Promise<ScreeningDocument | undefined> {
  const response = await fetchFunction(`whispCheck?${scope}`, { method: 'POST' })
  const answer = (await response.json().catch(() => ({}))) as ScreeningDocument & { error?: string; detail?: string }
  if (response.ok && !answer.error) return answer
  console.error('[Whisp] HTTP', response.status, answer)
  const cause = answer.detail || answer.error
  const message = [
    `❌ Whisp thất bại — HTTP ${response.status}`,
    cause ? `Nguyên nhân: ${cause}` : noCause(response.status),
    'Mở DevTools → Console để xem nguyên văn phản hồi.',
  ]
  tell(message.filter(Boolean).join('\n\n'))
  return undefined
}

export interface ScreeningWords {
  /** What was screened. */
  head: string
  /** What to do about suspected plots, and what to say when there are none. */
  red: string
  clear: string
  /** The same in short, for a page without dialogs. */
  short: (red: number, total: number) => string
}

export function tellResult(summary: ScreeningDocument['summary'], { head, red: todo, clear, short }: ScreeningWords) {
  const { total = 0, red = 0, green = 0, skipped = 0 } = summary ?? {}
  const message = `${head}
Tổng: ${total} lô
Đỏ (nghi mất rừng sau 2020): ${red}
Xanh (đạt): ${green}${skipped ? `\nBỏ (thiếu tọa độ): ${skipped}` : ''}

${red ? todo : clear}`
  tell(message, short(red, total), red ? 'warning' : 'success')
}

function tell(message: string, short = message, type: 'error' | 'warning' | 'success' = 'error') {
  if (modules.showAlert) void modules.showAlert(message)
  else notify(short, type)
}
