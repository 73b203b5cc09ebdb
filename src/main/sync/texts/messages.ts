/**
 * Every sentence with which sync speaks to the person, so that one refusal reads alike wherever
 * it is met. `pc`, `pcs` and `devices` are computers by their labels.
 */

import { SUPPORT_EMAIL } from '../../../shared/addresses.ts'
import type { Library } from '../../../shared/items.ts'
import { listWords } from '../../../shared/text/listWords.ts'

export const SYNC_MESSAGES = {
  offline: 'Connect to the library folder first.',
  notPrimary: 'Only the primary owner can change who is in this library.',
  notApprovingPc: ({ pc }: { pc: string }) =>
    `Do this from ${pc}, the computer that approves changes to who is in this library.`,
  approvingPcNeedsKit:
    'This computer was the one that approves changes to who is in this library. Open your recovery kit to keep this copy.',
  newKitWaitingForApproval: ({ library }: { library: string }) =>
    `This computer is still waiting to be approved in ${library}. Make your new kit once it’s approved, so ${library} gets your new keys too.`,
  replaceKeysFirst:
    'This computer’s keys were replaced when its other copy was removed. Replace your keys on this computer first, then join again.',
  notMember: 'This computer isn’t a member of this library yet.',
  libraryDeleted: 'This library was deleted.',
  deleteTeamOnly: 'Only a team library can be deleted for everyone.',
  libraryDeletedBy: ({ owner, library }: { owner: string; library: string }) =>
    `${owner} deleted ${library}`,
  libraryDeletedByYou: ({ library }: { library: string }) => `You deleted ${library}`,
  libraryDeletedNote: 'It was taken off this computer.',
  libraryDeletedCopied:
    'It was taken off this computer. What you had changed and nobody else had yet is in your personal library.',
  folderEmptied: ({ library }: { library: string }) =>
    `The folder for ${library} was empty. ${library} stays on this computer, and Brindlewick put its files back. If you moved the folder, choose the folder again.`,
  libraryDeletedByYouNote:
    'Every member’s computer takes it off the next time it syncs. Copies made outside Brindlewick can’t be recalled.',
  noLocation: 'This library doesn’t sync to a folder.',
  alreadyShared: 'This library already syncs to a folder.',
  folderTaken: 'That folder already holds a library. Join it instead.',
  insideLibrary:
    'That place is inside a library’s folder, where others may delete it. Choose a place outside.',
  folderEmpty:
    'That folder doesn’t hold a Brindlewick library. Choose the one whose name begins with “Brindlewick -”. If you did, or it isn’t there yet, your cloud storage may still be bringing it down: try again in a few minutes.',
  severalLibraries: 'There are several libraries in that folder. Choose the one you mean.',
  waitingForCloudToJoin:
    'That folder is still coming down from your cloud storage. Set it to keep a copy on this computer, then try again in a minute.',
  folderMismatch: 'This folder isn’t the library you joined.',
  newFolderNotEmpty: 'The new folder must be empty. Choose where Brindlewick should make it.',
  inviteMismatch:
    'That folder doesn’t match the invite. Check you picked the folder you were sent.',
  teamNeedsInvite:
    'That folder holds a team library. Choose “Join a team library” and paste its invite.',
  badInvite: 'That doesn’t look like a Brindlewick invite line.',
  kitNeeded: 'Open your recovery kit to continue: choose the kit file and type its code.',
  keysAwaited: ({ name, kind }: Pick<Library, 'name' | 'kind'>) =>
    kind === 'personal'
      ? 'This computer is still waiting to join your personal library, where it gets your keys. Approve it on your other computer, then try again. If you have no other computer, stop syncing your personal library on this one first.'
      : `This computer is still waiting to join ${name} as another of yours, where it gets your keys. Confirm it on your other computer, and try again once it’s in. If you have no other computer, take ${name} off this one first.`,
  wrongKit: 'That recovery kit belongs to someone else.',
  kitRetired:
    'That recovery kit stopped working when one of your computers was removed. Make a new kit on a computer you still use, or ask the primary owner to reset your identity.',
  personalJoinAsNew: 'Your personal library can only sync to your own computers.',
  personalAlreadySyncing: 'This computer’s personal library already syncs to a folder.',
  requestOutdated:
    'That computer has been removed from the library since it asked. There is nothing to approve any more.',
  requestMissing: 'That request isn’t in the library folder any more.',
  waitingForVoucher:
    'This computer says it belongs to someone already in the library. Waiting for one of their computers to vouch for it.',
  needsName: 'Type the person’s name before approving.',
  resetNeedsMember: 'Choose who this is before resetting their identity.',
  resetNoSuchMember: 'That person isn’t an active member of this library.',
  resetPrimaryOwner:
    'The primary owner can’t be reset from another computer. They restore their own identity with their recovery kit.',
  resetNamesSomeoneElse: 'That computer asked to be restored as someone else.',
  personalLostEveryPc:
    'Your personal library comes back with your recovery kit: choose “Restore with recovery kit” instead.',
  cantVouch: 'Only a computer that is already approved can vouch for another computer of yours.',
  stopped: 'This computer has stopped writing to this library.',
  approvingPcCantLeave:
    'This computer approves changes to your computers. Make another of your computers the approving computer first, then stop syncing here.',
  leavePersonalOnly: 'Only your personal library stops syncing this way.',
  leftNeedsNewKeys:
    'This computer stopped syncing your personal library before, so it needs new keys to join it again. It can get them only while it syncs no team library: take the team libraries off this computer, join your personal library, then join the team libraries again. Into those that you own, only your recovery kit lets you back.',
  removedNeedsNewKeys:
    'This computer was removed from this library before, so it needs new keys to join it again. It can get them only while it syncs no other library: stop syncing the others on this computer, join this library, then join the others again. Into those that you own, only your recovery kit lets you back.',
  recordInvalid: 'A member-list file in the library folder didn’t check out and was ignored.',
  recordUnauthorised: 'A member-list change from an unauthorised key was ignored.',
  recordFork:
    'Two member-list changes were made at the same moment. Every computer follows the same one; a computer that kept the other one is asked to re-sync.',
  recordOwnFork:
    'One computer wrote two different member-list changes. This computer is waiting for the primary owner to sort it out.',
  recordAbandoned:
    'Another of your computers changed the member list at the same moment. This computer’s change was made again on top of it.',
  recordAbandonedDropped:
    'Another of your computers changed the member list at the same moment, and this computer’s change no longer fits on top of it. Check the member list.',
  forkSettled:
    'Two of your computers had changed the member list, each in its own way. Some of those changes may be gone. Check the member list.',
  /** `owner`: null for the primary owner's own computers. */
  twoLists: ({
    library,
    owner,
    lists,
    mustChoose,
  }: {
    library: string
    owner: string | null
    lists: readonly (readonly string[])[]
    mustChoose: boolean
  }) =>
    [
      `Two lists of who is in ${library} contradict each other, and one may be a thief’s.`,
      ...lists.map(
        (removed, index) => `${index === 0 ? 'One' : 'Another'} ${removedThere(removed)}.`,
      ),
      owner === null
        ? 'Choose the one that has removed the computer you lost.'
        : `Ask ${owner} in person which of these computers was lost, then choose the list that has removed it.`,
      ...(mustChoose ? ['Until then, this computer sends nothing.'] : []),
    ].join(' '),
  chooseListFirst: ({ name }: Pick<Library, 'name'>) =>
    `Two lists of who is in ${name} contradict each other. Choose one of them first: Notifications has the button for it.`,
  listChosen: ({ library }: { library: string }) =>
    `There are two lists of who is in ${library}, and you chose the one that this computer follows.`,
  listGone: 'That list isn’t there to choose any more.',
  keysReplacedTwice: ({ pc, library }: { pc: string; library: string }) =>
    `Two of your computers have each replaced your keys in ${library} at the same moment. Open Brindlewick on ${pc}: it approves changes there, and settles which of them counts.`,
  stranded: ({ library }: { library: string }) =>
    `This computer kept a member-list change for ${library} that the other computers dropped, so some changes can’t reach it. Re-sync the library to catch up; what you made on this computer is kept and shared again.`,
  strandedByNewKeys: ({ pc, library }: { pc: string; library: string }) =>
    `Your keys in ${library} were replaced on ${pc}, on a member list that this computer doesn’t follow. If that wasn’t you, remove ${pc} now. If it was, re-sync: what you made on this computer is kept and shared again.`,
  recordAnchored:
    'This computer’s membership was approved on a member-list change other computers rejected. Ask the primary owner to approve it again.',
  recordMissing: 'A member-list file was missing from the library folder; it was put back.',
  recordDecoy:
    'A file in the library folder was posing as a member-list file; it was replaced with the real one.',
  waitingForRecord: 'Waiting for a member-list change to arrive in the library folder.',
  libraryDecoy:
    'A file in the library folder was posing as the library’s id file; it was replaced with the real one.',
  twoLibraries:
    'Another library was started in this library’s folder, perhaps on another computer before these files had arrived there. They get in each other’s way: on one of the two computers, stop syncing or put the library in a new folder.',
  oversized: ({ name }: { name: string }) =>
    `A file in the library folder was too large to be one Brindlewick wrote, and was ignored: ${name}.`,
  tooManyRequests:
    'The library folder holds more requests than Brindlewick reads at once, so some weren’t read.',
  idInOtherLibrary: ({ name }: { name: string }) =>
    `A change from ${name} was about an item this computer keeps in another library, so it wasn’t applied.`,
  tooLarge: ({ n, library }: { n: number; library: string }) =>
    n === 1
      ? `1 change you made in ${library} is too large to share. Make it smaller to share it; it stays on this computer meanwhile.`
      : `${n} changes you made in ${library} are too large to share. Make them smaller to share them; they stay on this computer meanwhile.`,
  damaged: ({ n, library }: { n: number; library: string }) =>
    n === 1
      ? `1 item in ${library} is damaged on this computer, so your change to it can’t be shared. Restore an earlier version from its history.`
      : `${n} items in ${library} are damaged on this computer, so your changes to them can’t be shared. Restore earlier versions from their history.`,
  removed: ({ library }: { library: string }) =>
    `You have been removed from ${library}. Your copy stays on this computer, read-only.`,
  /** A personal library can still be changed there. */
  revoked: ({ name, kind }: Pick<Library, 'name' | 'kind'>) =>
    `This computer was removed from ${name}. Your copy stays on this computer${kind === 'team' ? ', read-only' : ''}.`,
  /** Nothing tells a thief with the approving computer or the kit from the owner. */
  putOut: ({ kind }: Pick<Library, 'kind'>) =>
    `If it wasn’t you who removed it, somebody else has another of your computers or your kit. ${
      kind === 'team'
        ? 'Create a new library then, and invite everybody again.'
        : 'Don’t join again then: stop syncing on this computer, choose “My kit was stolen”, and sync into a new folder.'
    }`,
  joinRequest: ({ pc, code }: { pc: string; code: string }) =>
    `A new person wants to join from ${pc}. Compare approval code ${code} with them before approving.`,
  joinKitProven: ({ name, pc, hasNewKit }: { name: string; pc: string; hasNewKit: boolean }) =>
    `${name}’s new computer, ${pc}, proven by ${name}’s own identity, wants to join.${
      hasNewKit
        ? ` ${name} has also made a new recovery kit. Answer that first: if the old one was stolen, this may be the thief.`
        : ''
    }`,
  joinVouched: ({ name, pc, by }: { name: string; pc: string; by: string }) =>
    `${name}’s new computer, ${pc}, vouched for by ${by}, wants to join.`,
  /** Said to the person whose keys it has, or whose other computer knows it. */
  joinAsOwn: ({ pc, by }: { pc: string; by: string | null }) =>
    `${pc} wants to join as another computer of yours${by ? `, vouched for by ${by}` : ''}.`,
  joinWaiting: ({ pc }: { pc: string }) =>
    `${pc} says it belongs to someone already in this library. Waiting for one of their computers to vouch for it.`,
  joinOwnPc: ({ pc }: { pc: string }) =>
    `${pc} wants to join your personal library. If it’s your computer, choose Review and compare the approval code with the code on that computer.`,
  joinWaitingApproving: ({ pc }: { pc: string }) =>
    `${pc} says it belongs to someone already in this library. If it’s your computer, choose Review and compare the approval code with the code on that computer. If it’s someone else’s, one of their computers confirms it first.`,
  vouchPrompt: ({ pc }: { pc: string }) =>
    `${pc} wants to join as someone already in this library. If it’s yours, choose Review and compare the approval code with the code on that computer.`,
  resetRequest: ({ name, pc }: { name: string; pc: string }) =>
    `Identity reset for ${name} onto ${pc}: call ${name} first and compare the approval code.`,
  resetRequestUnnamed: ({ pc }: { pc: string }) =>
    `Someone who lost every computer they used in this library asks to be restored onto ${pc}. Call them first and compare the approval code.`,
  resetFromOwnPc: ({ name, pc }: { name: string; pc: string }) =>
    `${name} made a new recovery kit on ${pc} and needs one click to use it here.`,
  /** Said to the person: a thief could have made it. */
  resetAsOwn: ({ pc }: { pc: string }) =>
    `A new recovery kit of yours was made on ${pc}. If that was you, approve it: it then takes the place of your old one. If not, decline it, and remove that computer.`,
  badRequest: 'A request with a certificate that didn’t check out was ignored.',
  twoVouchers: ({ pc }: { pc: string }) =>
    `Two people have said that ${pc} is theirs. Choose “Ignore it”, and have whoever uses it ask to join again: only they should then confirm it.`,
  replaceKeys: ({ pc, library }: { pc: string; library: string }) =>
    `${pc} was removed from ${library}, and it still holds your keys. Replace them now and save your new recovery kit; your old kit then opens only backups from before. If that computer was in other libraries, ask their primary owners to remove it there too.`,
  keysLost: ({ library }: { library: string }) =>
    `This computer’s keys for ${library} are missing or can’t be read, so nothing is sent or received here. Join again with new keys: everything on this computer stays, and is shared then.`,
  keysLostElsewhere:
    'This computer’s keys are missing or can’t be read. Join its libraries again first: Notifications has the button for it.',
  lostPcInTeam: ({ pc, library, owner }: { pc: string; library: string; owner: string }) =>
    `${pc} was removed elsewhere as lost, and still gets everything new in ${library}. Ask ${owner}, its primary owner, to remove that computer. Until then, none of your computers gets your new keys through ${library}.`,
  lostPcInOwn: ({ pc, library, where }: { pc: string; library: string; where: string }) =>
    `${pc} was removed elsewhere as lost, and still gets everything new in ${library}. Remove it from ${library} ${where}.`,
  lostPcApproves: ({ pc, library }: { pc: string; library: string }) =>
    `${pc} was removed elsewhere as lost, and still gets everything new in ${library}. Replace your keys: that also removes it there.`,
  lostPcHasRole: ({ pc, library }: { pc: string; library: string }) =>
    `${pc} was removed elsewhere as lost, and still gets everything new in ${library}. Make this computer the approving computer there with your kit, then remove that one.`,
  doubtfulPc: ({ pc, library, how }: { pc: string; library: string; how: string }) =>
    `${pc} came into ${library} with keys that you have replaced since, so somebody else may have added it. If it’s yours, it gets your new keys. If you don’t know it, ${how}.`,
  pcsOfOneName: ({ pcs }: { pcs: readonly string[] }) =>
    `${listWords(pcs)} have the same name. Only the four characters before it tell them apart: each computer shows its own beside “This computer”, under Manage in Settings → Libraries & sharing.`,
  kitOpenedTwice: ({ library }: { library: string }) =>
    `Your recovery kit was opened on two computers at the same moment, and both now approve changes to who is in ${library}. Replace your keys on one of them to settle it; save your new recovery kit, your old one then opens only backups from before.`,
  pcLeft: ({ pc }: { pc: string }) =>
    `${pc} stopped syncing your personal library. It keeps its copy, and your other computers and your recovery kit work as before.`,
  requestDeclined: ({ name, kind }: Pick<Library, 'name' | 'kind'>) =>
    kind === 'personal'
      ? 'Your request to add this computer was declined on another of your computers, or removed from the library folder. If you want to add it, ask again.'
      : `Your request to join ${name} was declined or removed from the library folder. Ask the library’s primary owner about it.`,
  newKitElsewhere: ({ pc, date }: { pc: string; date: string }) =>
    `A new recovery kit was made on ${pc} on ${date}; the old kit opens only backups from before. If that wasn’t you, remove that computer from your libraries now.`,
  removalFollowUpShare: ({ name }: { name: string }) =>
    `Also remove ${name} from the folder’s sharing in your cloud storage.`,
  removalOfOneName: ({ name, library }: { name: string; library: string }) =>
    `You removed ${name}, but somebody called ${name} is in ${library}. If that’s the same person and they have left, remove them there, too. End the folder’s sharing with whoever has left, and with nobody else.`,
  removalFollowUpKey: ({ devices }: { devices: string }) =>
    `These computers haven’t picked up the new key yet: ${devices}. They do so the next time Brindlewick runs on them, if they still have the library.`,
  olderPcs: ({ pcs, several }: { pcs: string; several: boolean }) =>
    several
      ? `${pcs} are on an older Brindlewick than this computer. Until they update, some newer things, such as a Skill’s files, show there only partly. Nothing is lost.`
      : `${pcs} is on an older Brindlewick than this computer. Until it updates, some newer things, such as a Skill’s files, show there only partly. Nothing is lost.`,
  newerApp: ({ pcs, several, library }: { pcs: string; several: boolean; library: string }) =>
    `${pcs} ${several ? 'use' : 'uses'} a newer Brindlewick than this computer. Update Brindlewick to see everything in ${library}: until you do, some newer things, such as a Skill’s files, show here only partly. Nothing is lost. To update, open Settings → General and click Check for updates.`,
  identityResetDone: ({
    owner,
    name,
    pc,
    date,
  }: {
    owner: string
    name: string
    pc: string
    date: string
  }) => `${owner} reset ${name}’s identity onto a new computer, ${pc}, on ${date}.`,
  folderUnreachable:
    'Can’t reach the library folder. It may have been moved, renamed or unshared. If you moved it, choose the folder again.',
  foldersUnreachable: ({ names }: { names: readonly string[] }) =>
    `They may be on a drive or in a cloud folder that isn’t there just now${firstNames(names)}. Everything stays on this computer, and is synced once they are back.`,
  editedAtOnce: ({ author, names }: { author: string; names: readonly string[] }) =>
    names.length === 1
      ? `${author} edited ${names[0]} at the same time as you. Both versions are in History.`
      : `${author} edited ${names.length} items at the same time as you${firstNames(names)}. All versions are in their History.`,
  folderFull:
    'There’s no space left for the library folder. Free some space, then try again. Your changes stay on this computer until then.',
  folderReadOnly: 'The library folder is read-only on this computer.',
  unexpectedFiles: ({ names }: { names: readonly string[] }) =>
    names.length === 1
      ? `1 file in the library folder isn’t part of the library: ${names[0]}. It does no harm. If it’s yours, you can delete it.`
      : `${names.length} files in the library folder aren’t part of the library${firstNames(names)}. They do no harm. You can delete those that are yours.`,
  unknownSigner: 'Files from a device that isn’t a member were ignored.',
  altered: 'A change in the library folder didn’t check out and was ignored.',
  fork: ({ pc }: { pc: string }) =>
    `Two copies of ${pc} are writing to this library. Their changes are paused until the primary owner removes that computer.`,
  cloneDetected: ({ library }: { library: string }) =>
    `Another copy of this computer is writing to ${library}. This computer has stopped writing to it; ask the primary owner which copy to keep.`,
  waitingForChanges: ({ pc }: { pc: string }) => `Waiting for changes from ${pc} to arrive.`,
  gapOverdue: ({ pc, since }: { pc: string; since: string }) =>
    `Changes from ${pc} since ${since.slice(0, 16).replace('T', ' ')} UTC haven’t arrived.`,
  rejected: ({ name }: { name: string }) => `Update Brindlewick to read a change from ${name}.`,
  stuck: ({ pc }: { pc: string }) =>
    `A change from ${pc} can’t be added on this computer, so changes from ${pc} have stopped here. Update Brindlewick on both computers. If this stays after updating, contact ${SUPPORT_EMAIL}.`,
  notAllowed: ({ name }: { name: string }) =>
    `A change from ${name} wasn’t applied because their role doesn’t allow it.`,
  clock: ({ pc }: { pc: string }) =>
    `The clock on ${pc} looks wrong; its saves will win conflicts until it’s fixed.`,
  cutOffOwn: ({ names, library }: { names: readonly string[]; library: string }) =>
    `What you changed in ${library} before this computer heard that it was removed is only here${firstNames(names)}. Copy it into your personal library to go on with it.`,
  cutOffPersonal: ({ names }: { names: readonly string[] }) =>
    `What you changed after this computer was removed is only here${firstNames(names)}. It stays in your personal library on this computer.`,
  leftOut: ({ by, names }: { by: string; names: readonly string[] }) =>
    `What ${by} changed last arrived after the removal, so it isn’t in this library${firstNames(names)}. If you know it to be right, take it in.`,
  notShared: ({
    n,
    names,
    library,
    role,
  }: {
    n: number
    names: readonly string[]
    library: string
    role: string
  }) =>
    n === 1
      ? `1 change you made in ${library}${firstNames(names)} hasn’t been shared: your role there is now ${role}, which can’t make it. It stays on this computer, and is shared if your role allows it again.`
      : `${n} changes you made in ${library}${firstNames(names)} haven’t been shared: your role there is now ${role}, which can’t make them. They stay on this computer, and are shared if your role allows them again.`,
  wordsReplaced: ({ what, item, words }: { what: string; item: string; words: string }) =>
    `The ${what} of “${item}” was changed on two computers at the same time, and the newer one counts. Yours was: ${words}`,
  choiceReplaced: ({ what, words }: { what: string; words: string }) =>
    `Your ${what} on this computer gave way to what you chose on another one. It was: ${words}`,
  sameName: ({ name }: { name: string }) =>
    `Two variables are called “${name}”: they were made on two computers, and only the value of one fills your prompts. Delete or rename the other.`,
  pageLimit:
    'This computer has written as much as it can to this library today. It will continue tomorrow (UTC).',
} as const

/** What the person had written, out of a message that something newer has replaced it. */
export function ownWords(message: string): string {
  return message.replace(/^.*?(?: counts\. Yours| on another one\. It) was: /s, '')
}

function removedThere(pcs: readonly string[]): string {
  return pcs.length === 0 ? 'has removed no computer' : `has removed ${listWords(pcs)}`
}

const FIRST_NAMES = 3

function firstNames(names: readonly string[]): string {
  if (names.length === 0) return ''
  const others = names.length - FIRST_NAMES
  const more = others > 0 ? [`${others} more`] : []
  return ` (${listWords([...names.slice(0, FIRST_NAMES), ...more])})`
}
