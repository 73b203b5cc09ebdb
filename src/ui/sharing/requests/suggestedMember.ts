import type { LibraryMember, RequestView } from '../../../shared/schemas/sharing.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'

/** Who a request most likely comes from: whom it names, else who has the name that was typed. */
export function suggestedMember(
  candidates: readonly LibraryMember[],
  request: Pick<RequestView, 'memberId' | 'givenName'> | undefined,
): LibraryMember | undefined {
  const plain = (name: string) => readingKey(name.trim())
  const given = plain(request?.givenName ?? '')
  return (
    candidates.find(({ memberId }) => memberId === request?.memberId) ??
    candidates.find(({ name }) => given !== '' && plain(name) === given)
  )
}
