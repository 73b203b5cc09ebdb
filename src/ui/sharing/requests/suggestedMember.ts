import type { LibraryMember, RequestView } from '../../../shared/schemas/sharing.ts'
import { readsTheSame } from '../../../shared/text/readingKey.ts'

/** Who a request most likely comes from: whom it names, else who alone has the name that was typed. */
export function suggestedMember(
  members: readonly LibraryMember[],
  request: Pick<RequestView, 'memberId' | 'givenName'> | undefined,
): LibraryMember | undefined {
  const named = members.find(({ memberId }) => memberId === request?.memberId)
  if (named) return named
  const [first, ...others] = membersNamed(members, request?.givenName ?? '')
  return others.length === 0 ? first : undefined
}

/** Two people may have one name, and one person may have been let in twice. */
export function membersNamed(members: readonly LibraryMember[], name: string): LibraryMember[] {
  return members.filter((member) => readsTheSame(member.name.trim(), name.trim()))
}
