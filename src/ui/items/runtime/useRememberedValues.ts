import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { RuntimeVariable } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { usableRememberedValues } from './runtimeFields.ts'

/** By variable name, the newest first. */
type RememberedValues = ReadonlyMap<string, readonly string[]>

/** What this computer remembers for each variable; asked for once. */
export function useRememberedValues(
  runtime: readonly RuntimeVariable[],
  onRead: (remembered: RememberedValues) => void,
) {
  const [remembered, setRemembered] = useState<RememberedValues>(new Map())
  const reading = useRef<Promise<RememberedValues>>(null)
  const show = useEffectEvent((values: RememberedValues) => {
    setRemembered(values)
    onRead(values)
  })
  useEffect(() => {
    let isOpen = true
    reading.current = readValues(runtime)
    reading.current.then((values) => isOpen && show(values))
    return () => {
      isOpen = false
    }
  }, [runtime])

  return {
    remembered,
    /** Once they are known. */
    read: () => reading.current ?? readValues(runtime),
    forget: (name: string, onForgotten: () => void) =>
      apiClient.rememberedValues.forget(name).then(
        () => {
          setRemembered((held) => new Map(held).set(name, []))
          onForgotten()
        },
        () => {},
      ),
  }
}

async function readValues(runtime: readonly RuntimeVariable[]): Promise<RememberedValues> {
  const entries = runtime.map(async (variable) => {
    // Without an answer the box simply starts with its default.
    const values = await apiClient.rememberedValues.get(variable.name).catch(() => [])
    return [variable.name, usableRememberedValues(variable, values)] as const
  })
  return new Map(await Promise.all(entries))
}
