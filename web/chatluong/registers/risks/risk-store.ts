// The rounds in which risks and opportunities are looked for.
import { RISK_ROUNDS, type RiskRound } from '#records/laboratory-registers'
import { recordBook } from '#chatluong/register-frame/register-book'

export const riskRounds = recordBook<RiskRound>(RISK_ROUNDS, { numberOf: ({ maDot }) => maDot })
