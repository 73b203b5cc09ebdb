import { useMemo } from 'react'
import { buildVariableMap } from '../../../shared/text/variables.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'

/** The variables that count for the items of a library: another one may give a name another value. */
export function useLibraryVariables(libraryId: string) {
  const { variables } = useAppData()
  const isOn = useFeature('variables')
  return useMemo(() => {
    const own = variables.filter((variable) => variable.libraryId === libraryId)
    return {
      variableMap: buildVariableMap(own),
      /** What an editor offers. */
      variableNames: isOn ? own.map(({ name }) => name) : [],
    }
  }, [variables, libraryId, isOn])
}
