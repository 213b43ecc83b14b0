/*
 * Pins down the Vietnamese wording, icons, arrow angles and rounded figures of manoeuvres with
 * fixed inputs. The functions under test keep no state, so the order of the tests does not matter.
 */
import { expect, test } from 'vitest'
import {
  extractRoadName,
  formatDistance,
  formatDuration,
  getShortInstruction,
  getTurnIcon,
  nextTurnIcon,
  translateInstructionDisplay,
  turnArrow,
  turnProgress,
} from './words'

test('what is shown of a manoeuvre', () => {
  // Instruction, type, modifier and the expected text. The first row shows that an empty
  // instruction wins even over 'arrive', the seventh that an arrival ignores the crossing it
  // mentions.
  const cases: [string, string, string, string][] = [
    ['', 'arrive', 'left', 'Đi thẳng'],
    ['Turn slight right', 'turn', 'slight right', 'Rẽ nhẹ phải'],
    ['Turn left at the intersection', 'turn', 'left', 'Rẽ trái tại ngã tư'],
    ['Turn left onto Main Street toward Town', 'turn', 'left', 'Rẽ trái vào Main Street'],
    ['Take the 3rd exit', 'roundabout', '', 'Vòng xuyến, lối ra 3'],
    ['Enter the rotary', 'rotary', '', 'Vào vòng xuyến'],
    ['You have arrived at the intersection', 'arrive', 'right', 'Đến nơi - bên phải'],
    ['Keep left', 'fork', 'slight left', 'Đi theo nhánh'],
    ['Turn right', 'end of road', 'right', 'Rẽ phải cuối đường'],
  ]
  for (const [instruction, type, modifier, shown] of cases)
    expect(translateInstructionDisplay(instruction, type, modifier)).toBe(shown)
  expect(extractRoadName('Rẽ phải vào Đường lô 5')).toBe('Đường lô 5')
})

test('what is spoken; icons, arrows, figures', () => {
  expect(getShortInstruction('turn', 'sharp left')).toBe('rẽ gấp trái')
  // 'straight' has no spoken entry and 'rotary' no row, so both end at the fallback.
  expect([getShortInstruction('turn', 'straight'), getShortInstruction('rotary')]).toEqual(['đi tiếp', 'đi tiếp'])
  expect([getTurnIcon('fork', 'slight left'), nextTurnIcon('turn', 'uturn'), nextTurnIcon('merge', 'left')]).toEqual([
    '↖️',
    '🔄',
    '↗️',
  ])
  expect(turnArrow('fork', 'slight left')).toEqual({ glyph: 'arrow', rotation: -135, state: 'turn-left' })
  // A left modifier turns the arrow only for a turn, a road end or a fork; here it stays upright.
  expect(turnArrow('continue', 'left')).toEqual({ glyph: 'arrow', rotation: -90, state: undefined })
  // More than the initial distance is cut to 100, and an unknown length gives a full bar.
  expect([turnProgress(100, 400), turnProgress(500, 400), turnProgress(5, 0)]).toEqual([25, 100, 100])
  expect([29, 720, 3600].map(formatDuration)).toEqual(['< 1 phút', '12 phút', '1h 0 phút'])
  // 344 is rounded to tens; 997 is already past the limit of 995 and becomes kilometres.
  expect([7, 344, 997, 12_340].map(formatDistance)).toEqual(['7 m', '340 m', '1 km', '12 km'])
})
