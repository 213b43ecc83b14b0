// The level of a document in the pyramid of documents: its own, as imports store it, else that of its kind.
import { TYPE_LEVEL } from '#iso/constants'
import type { IsoDocument } from '#records/iso-documents'

export const getDocLevel = ({ level, type = '' }: Pick<IsoDocument, 'level' | 'type'>) => level || TYPE_LEVEL[type] || 0
