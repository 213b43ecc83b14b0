/*
 * Draws the year's plan and loads it without passing arguments on.
 */
import { loadPlan, plan } from '#giamsatmu/yield/plan'

export const view = plan
export const open = () => loadPlan()
