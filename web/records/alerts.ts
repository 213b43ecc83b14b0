// Problems reported on garden lots: `garden_alerts`, each with its `comments`, which also log every step.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const ALERTS = 'garden_alerts'
export const OPEN_STATUSES = ['active', 'assigned', 'inprogress', 'pending'] as const
export type AlertStatus = (typeof OPEN_STATUSES)[number] | 'resolved'

export interface Assignee {
  assignedToId: string
  assignedToName: string
}
/** The time is an ISO text of the device. */
export interface Assignment extends Assignee {
  assignedAt: string
  assignedBy: string
}

/** Stands for who assigned an alert that found its way by the settings. */
export const BY_ROUTE = '_route'

export interface GardenAlert {
  lotId: string
  lotName?: string
  /** Name of the lot's team; then its code and that of its reception point. */
  team?: string
  doiId?: string
  toId?: string
  alertType: string
  /** Several kinds on one alert, from other writers. */
  alertTypes?: string[]
  status: AlertStatus
  note?: string
  imageUrl?: string
  createdBy?: string
  createdByName?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
  source?: string
  /** Given to somebody at its creation, by its kind. */
  autoAssigned?: boolean
  assignedTeam?: string
  /** In charge: the primary head, else who was named. */
  assignedToId?: string
  assignedToName?: string
  assignedAt?: StoredDate
  assignedBy?: string
  assignedByName?: string
  assignNote?: string
  /** `YYYY-MM-DD` or empty. */
  dueDate?: string
  primaryAssignment?: Assignment
  /** Other heads, who follow it. */
  cooperations?: Assignee[]
  /** Who does the work, chosen by the primary head. */
  executor?: Assignment
  execNote?: string
  handleNote?: string
  handleImageUrl?: string
  handledAt?: StoredDate
  handledBy?: string
  handledByName?: string
  approvedAt?: StoredDate
  approvedBy?: string
  approvedByName?: string
  resolvedAt?: StoredDate
  resolvedBy?: string
  resolvedByName?: string
  rejectReason?: string
  rejectedAt?: StoredDate
  rejectedBy?: string
  rejectedByName?: string
}

export const ALERTS_FIELDS: Declaration<GardenAlert> = {
  name: ALERTS,
  holds: {},
  texts: ['lotId', 'lotName', 'team', 'doiId', 'toId', 'alertType', 'note', 'imageUrl', 'createdByName', 'dueDate'],
  lists: ['alertTypes'],
}

export interface AlertEntry {
  /** "comment", or the step that is logged. */
  kind: 'comment' | 'assign' | 'assign_exec' | 'submit' | 'approve' | 'reject'
  text?: string
  imageUrl?: string
  by?: string
  byName?: string
  at?: StoredDate
}
