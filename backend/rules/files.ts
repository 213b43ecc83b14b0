// Who may read and write which stored files.
import type { FileRules } from '#backend/files/contract'

export const fileRules: FileRules = {}
