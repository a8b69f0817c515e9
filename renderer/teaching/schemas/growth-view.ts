/*
 * Lists what the growth view takes from its model, fields with starting values and actions by
 * name.
 */
import { defineSchema } from './schema'

/**
 * Apart from `busyMedal` and `reasonText`, the fields start as null.
 */
export const growthView = defineSchema({
  fields: {
    busyMedal: 0,
    error: null,
    grouped: null,
    history: null,
    ledger: null,
    loading: null,
    mine: null,
    monthly: null,
    monthlyGames: null,
    reasonText: {},
    totals: null,
  },
  actions: [
    'dateTime',
    'gameDisplays',
    'hours',
    'isDisplayed',
    'monthlyPercent',
    'pointDelta',
    'points',
    'pointText',
    'remainText',
    'toggleDisplay',
  ],
})
