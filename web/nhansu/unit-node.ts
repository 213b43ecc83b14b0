// A unit of the company as a branch of a tree on the screen.
import { html } from 'lit-html'
import type { TreeNode } from '#components/tables/tree'
import type { UnitNode } from './core/units'

export const nodeOf = ({ id, icon, label, count, children }: UnitNode): TreeNode => ({
  id,
  label: html`<span aria-hidden="true">${icon}</span> ${label}`,
  extra: html`<span class="text-secondary pe-2">${count}</span>`,
  children: children.map(nodeOf),
})
