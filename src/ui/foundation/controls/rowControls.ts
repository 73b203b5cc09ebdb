import { createContext, use } from 'react'

const RowTabIndex = createContext<0 | -1 | undefined>(undefined)

/** Stands around what a row of a list holds: 0 in the one row that Tab reaches, -1 in the others. */
export const RowControls = RowTabIndex.Provider

/** The `tabIndex` of a control; undefined outside of lists, where each is reached by itself. */
export function useRowTabIndex(): 0 | -1 | undefined {
  return use(RowTabIndex)
}
