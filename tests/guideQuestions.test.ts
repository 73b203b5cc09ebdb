/**
 * What people ask who have read no guide, in their own words, and the sections that tell them what to
 * do. A guide's name alone stands for its beginning.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readGuides } from '../scripts/guides/readGuides.ts'
import { searchEntries } from '../scripts/guides/searchEntries.ts'
import { createHelpSearch } from '../src/shared/help/search.ts'

const QUESTIONS: Record<string, string> = {
  'how do i start': 'getting-started get-started',
  'what is this app for': 'get-started app-tour#what-you-can-do-in-the-app',
  'what is a block': 'blocks',
  'whats the difference between a block and a prompt':
    'blocks#what-is-the-difference-between-a-block-and-a-prompt',
  'how do I make my first prompt': 'getting-started',
  'how do I copy a prompt into chatgpt': 'use-prompts',
  'where did my prompt go': 'search#where-did-my-prompt-go',
  'I deleted something by accident': 'archive-and-delete#get-back-a-deleted-block-or-prompt',
  'how do i get a deleted prompt back': 'archive-and-delete#get-back-a-deleted-block-or-prompt',
  'can I undo':
    'version-history#undo-something-you-havent-saved text-formatting#undo-while-you-write',
  'someone changed my text, how do I get the old one':
    'version-history#go-back-to-an-earlier-version team-libraries#someone-else-edited-my-prompt',
  'how to see what a prompt looked like last week': 'version-history#go-back-to-an-earlier-version',
  'how do I put a customer name into a prompt': 'variables#let-a-variable-ask-each-time',
  'what are the curly brackets': 'variables variables#use-a-variable-in-a-block-or-prompt',
  'why does it say {{name}} instead of the name':
    'use-prompts#the-copied-text-has-braces-or-brackets-or-says-block-removed variables#a-variable-isnt-filled-in',
  'fill in the blanks each time': 'variables#let-a-variable-ask-each-time',
  'make a dropdown for a value': 'variables#offer-a-list-of-values-to-choose-from',
  'change my signature in all prompts at once': 'variables#change-a-value-in-all-prompts-at-once',
  'how do I stop it asking me for the same thing every time':
    'variables#stop-being-asked-for-the-same-thing-every-time',
  'add a note only I can see inside a prompt':
    'text-formatting#write-a-hidden-comment-that-isnt-copied',
  'write a comment for my colleague': 'comments#leave-a-note-for-a-colleague',
  'how do I rate prompts': 'tags-favorites-ratings#rate-with-stars-and-show-only-your-best',
  'mark my favourite prompts': 'tags-favorites-ratings#mark-a-favorite',
  'organise my prompts': 'find-and-organize folders',
  'make a folder': 'folders#make-a-folder',
  'move a bunch of prompts at once': 'explorer#move-copy-or-delete-many-items-at-once',
  'what are tags good for': 'tags-favorites-ratings#add-tags-to-an-item tags-favorites-ratings',
  'rename a tag everywhere': 'tags-favorites-ratings#rename-or-delete-a-tag',
  'find a prompt I wrote a while ago': 'search search#find-text-inside-prompts-or-blocks',
  'search doesnt find anything':
    'search#find-text-inside-prompts-or-blocks search#where-did-my-prompt-go',
  'what does archive do': 'archive-and-delete archive-and-delete#archive-or-delete-an-item',
  'difference between archive and delete': 'archive-and-delete#archive-or-delete-an-item',
  'how do I combine several blocks': 'build-prompt#combine-blocks-into-a-prompt',
  'change the order of the blocks': 'build-prompt#change-the-order-of-blocks-or-remove-one',
  'the preview shows something different than I wrote':
    'build-prompt#the-preview-shows-something-different-from-what-i-wrote',
  'what is a skill': 'skills',
  'how do I use a skill with claude': 'skills#give-a-skill-to-an-ai-app',
  'import a skill from github': 'skills#import-a-skill',
  'attach files to a skill': 'skills#add-files-to-a-skill',
  'run several prompts one after another': 'prompt-sets prompt-sets#run-the-steps',
  'what is a prompt set': 'prompt-sets',
  'make a document instead of a prompt': 'markdown-documents#write-a-document',
  'my prompt is too long': 'build-prompt#limit-the-length-of-a-prompt ai-assist#a-text-is-too-long',
  'set a maximum length': 'build-prompt#limit-the-length-of-a-prompt',
  'how do I let AI improve my prompt': 'ai-assist#improve-polish-or-rewrite-a-text',
  'which AI should I use': 'ai-setup#which-ai-should-i-use',
  'where do I put my api key': 'ai-setup#add-an-api-key-from-openai-anthropic-google-or-xai',
  'is my api key safe': 'ai-setup#add-an-api-key-from-openai-anthropic-google-or-xai',
  'does it cost money to use the AI': 'ai-setup#does-it-cost-money-to-use-ai',
  'can I use AI without internet': 'privacy-overview#use-it-without-the-internet',
  'the local model is very slow': 'local-model#it-is-slow-or-takes-up-too-much-memory-ram',
  'how big is the download of the model': 'local-model#download-it',
  'AI says error all the time':
    'ai-setup#ai-assist-didnt-work troubleshooting#the-ai-doesnt-answer',
  'turn off all the AI stuff': 'ai-privacy#turn-ai-off-completely',
  'does the ai read all my prompts': 'ai-privacy#does-the-ai-read-all-my-prompts',
  'who can see what I write': 'privacy-overview#who-can-see-what-i-write',
  'is my stuff uploaded somewhere': 'privacy-overview#what-data-leaves-this-computer',
  'is it encrypted': 'security-overview#on-your-own-computer',
  'chat with my library': 'chat',
  'let the chat create prompts for me': 'chat chat#build-a-prompt-together-with-the-ai',
  'the chat wants permission, what should I answer': 'chat#allow-or-refuse-a-change',
  'stop the chat from asking every time': 'chat#stop-the-chat-from-asking-every-time',
  'open a website inside the app': 'web-tabs web-tabs#open-an-ai-website',
  'put my prompt into a website automatically':
    'web-tabs#put-a-prompt-into-the-site use-prompts#send-a-prompt-to-a-chat-or-an-ai-website',
  'log out of the websites I opened': 'web-tabs#log-out-of-every-site-delete-cookies',
  'how do I delete the history of websites': 'web-tabs#see-or-delete-your-browsing-history',
  'share prompts with my team': 'team-libraries#share-prompts-with-your-coworkers',
  'how do I invite somebody': 'team-libraries#invite-people',
  'join my colleagues library': 'team-libraries#join-a-team-library',
  'what can a reader do': 'team-libraries#who-may-do-what-roles-and-permissions',
  'take someone out of the team':
    'remove-someone remove-someone#remove-a-member-from-a-team-library',
  'somebody left the company': 'remove-someone remove-someone#remove-a-member-from-a-team-library',
  'use it on my laptop and my desktop': 'second-pc',
  'my two computers show different things':
    'sync-problems#sync-doesnt-work-or-changes-dont-show-up-on-the-other-computer',
  'does it work with dropbox': 'libraries-sync-backups',
  'sync stopped working':
    'sync-problems#sync-doesnt-work-or-changes-dont-show-up-on-the-other-computer',
  'I got a new computer': 'data-on-this-pc#i-got-a-new-computer',
  'what is the recovery kit': 'recovery-kit',
  'I lost my recovery kit': 'recovery-kit#i-lost-my-kit-or-its-code',
  'my laptop was stolen': 'lost-device lost-device#lock-out-a-lost-or-stolen-computer',
  'forgot my password': 'app-lock#i-forgot-my-password',
  'lock the app when I go away': 'app-lock app-lock#lock-it-when-you-leave',
  'make a backup': 'backups backups#make-backups-automatically',
  'where are the backups saved': 'backups backups#make-backups-automatically',
  'get everything back from a backup': 'backups#restore-from-a-backup',
  'send one prompt to a friend': 'export-import#email-or-export-a-single-prompt',
  'export everything': 'export-import#export-your-library',
  'import prompts from a file': 'export-import#import-a-file',
  'can claude code use my prompts': 'connect-ai-agent#claude-code',
  'connect cursor': 'connect-ai-agent#cursor',
  'stop other programs from changing my prompts':
    'agent-access#stop-agents-from-changing-or-deleting-things',
  'undo what an AI agent did': 'agent-access#undo-what-an-agent-changed-or-deleted',
  'dark mode': 'settings#dark-mode',
  'make the text bigger': 'settings#make-the-text-bigger',
  'keyboard shortcuts': 'keyboard-shortcuts keyboard-shortcuts#which-key-does-what',
  'change a shortcut': 'keyboard-shortcuts#change-a-shortcut',
  'hide things I don’t need': 'features',
  'what do the widgets on the home screen do': 'home#what-the-widgets-on-the-home-screen-do',
  'is there a new version': 'installation#update-the-app-to-a-new-version',
  'report a bug': 'get-help#contact-support-or-report-a-bug',
  'how do I contact you': 'get-help#contact-support-or-report-a-bug',
  'can the AI see my private stuff': 'ai-privacy ai-privacy#does-the-ai-read-all-my-prompts',
  'does the AI read everything I write': 'ai-privacy#does-the-ai-read-all-my-prompts',
  'is my data sent to openai':
    'ai-privacy ai-privacy#what-data-is-sent-to-openai-or-another-provider',
  'go back to how the prompt was yesterday': 'version-history#go-back-to-an-earlier-version',
  'hide a note from the output': 'text-formatting#write-a-hidden-comment-that-isnt-copied',
  'sort my prompts into groups': 'find-and-organize folders folders#make-a-folder',
  'what does the yellow triangle mean': 'variables#a-variable-isnt-filled-in',
  'my changes are not showing up on the other computer':
    'sync-problems#sync-doesnt-work-or-changes-dont-show-up-on-the-other-computer',
  'somebody changed my prompt, who was it':
    'version-history#who-changed-this-prompt team-libraries#someone-else-edited-my-prompt',
  'how do I stop AI agents from deleting things':
    'agent-access#stop-agents-from-changing-or-deleting-things',
  'my recovery kit was stolen': 'recovery-kit#my-kit-was-stolen',
  'how do I remove the password': 'app-lock#change-or-remove-the-password',
  'can I get my old chatgpt prompts in here':
    'static-and-dynamic#write-or-paste-a-prompt-without-blocks export-import#import-prompts-from-word-a-spreadsheet-or-another-app',
  'make a copy of everything on a usb stick': 'export-import export-import#export-your-library',
  'how do I tell the AI to always answer in German':
    'ai-instructions#change-what-ai-assist-or-the-chat-is-told',
  'show only blocks of one type': 'search#filter-and-sort-a-list build-prompt#find-the-right-block',
  'the chat is too expensive': 'chat#how-much-of-a-chat-the-model-remembers-context',
  'my colleague sees an old version of the prompt':
    'sync-problems#sync-doesnt-work-or-changes-dont-show-up-on-the-other-computer',
  'how do I see what the AI changed':
    'ai-assist#improve-polish-or-rewrite-a-text version-history#who-changed-this-prompt',
  'the extension in chrome does not work': 'chrome-extension#the-extension-doesnt-work-or-connect',
  'app doesn’t start anymore':
    'installation#it-doesnt-start troubleshooting#brindlewick-wont-open-or-start',
}

/** The guides live: a few may wait for their next reading. */
const MOST_MISSED = 5

test('a newcomer’s question finds its answer among the first three sections', () => {
  const entries = readGuides('content/guides').flatMap(searchEntries)
  const nameOf = ({ slug, anchor }: { slug: string; anchor: string }) =>
    anchor ? `${slug}#${anchor}` : slug
  const search = createHelpSearch(entries)
  const known = new Set(entries.map(nameOf))
  const missed = Object.entries(QUESTIONS).flatMap(([question, answers]) => {
    const right = answers.split(' ')
    for (const answer of right) assert.ok(known.has(answer), `No section is ${answer}`)
    const found = search.search(question, 3).map(nameOf)
    return found.some((name) => right.includes(name)) ? [] : [`${question}: ${found.join(', ')}`]
  })
  assert.ok(missed.length <= MOST_MISSED, `Missed:\n${missed.join('\n')}`)
})
