// What the AI assistant keeps: questions of everybody, work, words, templates. Pages ask its server functions, which tell each
// person only his own.
import {
  ASSISTANT_LOG,
  ASSISTANT_RIGHTS,
  ASSISTANT_TEMPLATES,
  ASSISTANT_TERMS,
  ASSISTANT_WORK,
} from '#backend/assistant/records'
import type { Rules } from '#backend/rules/index'

const closed = { read: () => false, write: () => false }

export const rules: Rules = Object.fromEntries(
  [ASSISTANT_LOG, ASSISTANT_WORK, ASSISTANT_TERMS, ASSISTANT_TEMPLATES, ASSISTANT_RIGHTS.split('/')[0]!].map((name) => [
    name,
    closed,
  ]),
)
