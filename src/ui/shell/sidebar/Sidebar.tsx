import { ArrowLeft } from 'lucide-react'
import { BrandMark } from '../../foundation/controls/BrandMark.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import type { Screen, ScreenId } from '../../foundation/state/screens.ts'
import { useLibraryLoad } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { FavoriteRatingFilter } from './FavoriteRatingFilter.tsx'
import { FolderNavTree } from './FolderNavTree.tsx'
import {
  type PickFilter,
  screenAfterFolderPick,
  screenAfterMarkPick,
} from './screenAfterFolderPick.ts'
import { TagNavList } from './TagNavList.tsx'

/** `screens`: those that the person can see, in their order. */
export function Sidebar({ screens }: { screens: readonly Screen[] }) {
  const { appVersion, loading } = useLibraryLoad()
  const libraries = useLibraries()
  const navigation = useNavigation()
  const { screen, canGoBack, handleBack, handleNavigate } = navigation
  const { guardCurrentScreen, goToScreen, listAll } = navigation
  const hasRatings = useFeature('favoritesRatings')
  const hasTags = useFeature('tags')

  const { partOf } = screens.find(({ id }) => id === screen) ?? {}
  const linksAt = (place: Screen['place']) =>
    screens
      .filter((it) => it.place === place)
      .map((it) => (
        <NavButton
          key={it.id}
          {...it}
          isActive={it.id === (partOf ?? screen)}
          onNavigate={handleNavigate}
        />
      ))

  /** What is picked where it can't act shows on another screen; from a document, all of it. */
  const pickFor =
    (screenAfter: typeof screenAfterFolderPick): PickFilter =>
    (change, picked, isOn = true) => {
      const next = isOn && screenAfter(screen)
      if (screen === 'document') guardCurrentScreen(() => listAll(picked))
      else if (!next) change()
      else {
        guardCurrentScreen(() => {
          change()
          goToScreen(next)
        })
      }
    }

  return (
    <nav
      aria-label="Brindlewick"
      // It takes only its own folders, and doesn't look as if it took anything else.
      className="flex w-58 shrink-0 flex-col overflow-y-auto border-r bg-chrome select-none max-[1000px]:w-51 has-[~[data-drag-under-way]]:pointer-events-none"
    >
      <div className="flex h-13 shrink-0 items-center gap-2 px-2.5">
        <IconButton label="Back" size="icon-row" disabled={!canGoBack} onClick={handleBack}>
          <ArrowLeft aria-hidden />
        </IconButton>
        <BrandMark title="" />
        <span className="ml-1 text-title font-semibold">Brindlewick</span>
      </div>
      <div className="px-2 pb-2.5">{linksAt('top')}</div>
      {/* In a low window, the whole sidebar scrolls too. */}
      <div className="min-h-32 flex-1 overflow-y-auto border-y">
        {/* All at once: what comes later would move what stands below it. */}
        {!loading && !libraries.loading && (
          <>
            <FolderNavTree pick={pickFor(screenAfterFolderPick)} />
            {hasRatings && <FavoriteRatingFilter pick={pickFor(screenAfterMarkPick)} />}
            {hasTags && <TagNavList pick={pickFor(screenAfterFolderPick)} />}
          </>
        )}
      </div>
      <div className="px-2 pt-2.5">{linksAt('bottom')}</div>
      <p className="px-4 py-2.5 text-caption text-text-3">
        Brindlewick{appVersion && ` · v${appVersion}`}
      </p>
    </nav>
  )
}

interface NavButtonProps extends Pick<Screen, 'id' | 'title' | 'icon'> {
  isActive: boolean
  onNavigate: (screen: ScreenId) => void
}

function NavButton({ id, title, icon: Icon, isActive, onNavigate }: NavButtonProps) {
  return (
    <button
      type="button"
      aria-current={isActive ? 'page' : undefined}
      onClick={() => onNavigate(id)}
      className={cn(
        'relative flex h-7 w-full items-center gap-2.5 rounded-row px-2 text-text-2 hover:bg-hover hover:text-text',
        isActive &&
          'bg-press font-medium text-text before:absolute before:inset-y-1 before:-left-2 before:w-[3px] before:rounded-r-full before:bg-accent hover:bg-press',
      )}
    >
      <Icon aria-hidden />
      {title}
    </button>
  )
}
