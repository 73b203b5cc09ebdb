import { useEffect, useEffectEvent } from 'react'
import { type ApiError, onApiRefusal } from '../api/request.ts'
import { type Gone, whatIsGone } from '../api/whatIsGone.ts'

/**
 * Calls back when a request was refused for something that is gone: what still shows it would
 * invite the next click in vain.
 */
export function useGone(onGone: (gone: Gone) => unknown) {
  const follow = useEffectEvent((error: ApiError) => {
    const gone = whatIsGone(error)
    if (gone) onGone(gone)
  })
  useEffect(() => onApiRefusal(follow), [])
}
