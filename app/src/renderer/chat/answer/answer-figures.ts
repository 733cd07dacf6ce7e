// Fills the figures of finished answers when they come near the view, and lets go of what they hold.

import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { openImageLightbox } from '../../composer/attachments/image-lightbox.ts'
import { bridge } from '../../core/bridge.ts'
import { openSidePanel } from '../../frame/side-panel.ts'
import { openArtifactFileAtLine } from '../../panes/files/open-file.ts'
import { chatList } from '../../sessions/chat-state.ts'
import { lastPathSegment } from '../../trace/tools/tool-args.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { onActivate } from '../activation.ts'
import {
  isMissingImageError,
  isTransientChatImageError,
  queuePendingChatImageRead,
  warnOfImageError,
} from '../image-reads.ts'
import { nudgeChatFollowSettle } from '../scroll/settle.ts'
import {
  artifactMediaUrlForCurrentSession,
  loadArtifactImageObjectUrl,
  openLocalPathInSystemPlayer,
} from './media-files.ts'
import { answerFigureHtml, answerMediaPathsForTrace } from './media-paths.ts'

/** A turn can take dozens of screenshots, and opening its session must not read them all. */
const READ_AHEAD = '240px'
/**
 * Both bindAnswerMarkdownMedia and revokeAnswerFigureBlobs search with this selector, so whatever
 * was observed is also found again when its container is cleared.
 */
const FIGURES = '.answer-figure[data-answer-figure-src]'

/**
 * One observer serves the figures of all answers. It is made with the first figure and kept from
 * then on; figures leave it one by one through unobserve.
 */
let answerFigureObserver: IntersectionObserver | undefined

const pathOf = (figure: HTMLElement) => figure.dataset.answerFigureSrc ?? ''

/**
 * Reuses the caption when the figure has one and appends one otherwise, so repeated calls never
 * stack captions.
 */
function setCaption(figure: HTMLElement, text: string) {
  const caption =
    figure.querySelector('.answer-figure-cap') ??
    figure.appendChild(elementOf(html`<span class="answer-figure-cap"></span>`))
  caption.textContent = text
}

// ---- Pictures ----------------------------------------------------------------------------------------------------

/** The figure stays, so that an answer without a picture can be told from a picture that can't be shown. */
function markAnswerFigureUnreadable(figure: HTMLElement, image: HTMLImageElement, reason: LabelKey) {
  // The click handler from showPicture can't be taken off again. It opens the lightbox only while
  // image.src is not empty, so removing the attribute also disarms it.
  image.hidden = true
  image.removeAttribute('src')
  // Takes back what showPicture set, or a broken picture would still be focusable and announced as
  // a button.
  for (const name of ['role', 'tabindex', 'title']) figure.removeAttribute(name)
  figure.classList.remove('is-clickable')
  figure.classList.add('answer-figure-unreadable')
  setCaption(figure, `${lastPathSegment(pathOf(figure))} · ${t(reason)}`)
}

/**
 * Makes the figure a button that opens the enlarged picture. Ownership of the object URL passes to
 * the figure here: it stays valid until revokeAnswerFigureBlobs frees it, since the lightbox uses
 * the same URL.
 */
function showPicture(figure: HTMLElement, image: HTMLImageElement, url: string) {
  const name = lastPathSegment(pathOf(figure))
  // replace answers true only if the figure was marked unreadable before, as after a wait for a
  // retry. Then the caption "shot.png · reason" goes back to plain "shot.png"; a figure filled at
  // the first try keeps the caption it has.
  if (figure.classList.replace('answer-figure-unreadable', 'is-clickable')) setCaption(figure, name)
  figure.classList.add('is-clickable')
  figure.dataset.artifactBlobUrl = url
  Object.assign(figure, { title: t('chat_figure_enlarge'), role: 'button', tabIndex: 0 })
  const viewer = { name, actionLabel: t('chat_figure_open'), onAction: () => openArtifactFileAtLine(pathOf(figure)) }
  onActivate(figure, () => image.src && openImageLightbox(url, name, viewer))
  // The picture's height is known only now, so the chat's scroll position has to settle again.
  // Both handlers are set before src, so that neither event can be missed.
  image.onload = nudgeChatFollowSettle
  image.onerror = () => markAnswerFigureUnreadable(figure, image, 'chat_figure_unreadable')
  image.hidden = false
  image.src = url
}

/**
 * Ends in one of four ways: shown, not shown for want of a URL, queued for another try, or marked
 * unreadable. Errors of the read are handled here, which is why callers may drop the promise.
 */
async function fillAnswerPicture(figure: HTMLElement, image: HTMLImageElement): Promise<void> {
  try {
    // The figure may leave the page during this wait. revokeAnswerFigureBlobs then found no URL on
    // it to free, so the last branch below has to free the one that arrives late.
    const url = await loadArtifactImageObjectUrl(pathOf(figure))
    if (!url) markAnswerFigureUnreadable(figure, image, 'chat_figure_not_shown')
    else if (figure.isConnected) showPicture(figure, image, url)
    else URL.revokeObjectURL(url)
  } catch (error) {
    // Tested before the warning, because such a failure is expected to pass. The queued retry
    // calls this function directly, past the filled mark that keeps the observer from doing so,
    // and may queue itself again.
    if (isTransientChatImageError(error)) {
      markAnswerFigureUnreadable(figure, image, 'chat_image_waiting')
      return queuePendingChatImageRead(figure, () => fillAnswerPicture(figure, image))
    }
    warnOfImageError('[answer-figure] 图片读取失败', error, pathOf(figure))
    markAnswerFigureUnreadable(
      figure,
      image,
      isMissingImageError(error) ? 'chat_figure_gone' : 'chat_figure_unreadable',
    )
  }
}

// ---- Sound and film ----------------------------------------------------------------------------------------------

function replaceAnswerMediaWithFallback(figure: HTMLElement, player: HTMLMediaElement) {
  // The button exists only where the bridge can open local paths, hence the optional call when its
  // listener is added.
  const fallback = elementOf(html`<span class="answer-media-fallback">
    <span class="answer-media-fallback-text">${t('chat_media_unplayable')}</span>
    ${bridge.openLocalPath && html`<button type="button" class="btn btn-small answer-media-fallback-btn">${t('chat_media_open')}</button>`}
  </span>`)
  fallback.querySelector('button')?.addEventListener('click', () => void openLocalPathInSystemPlayer(pathOf(figure)))
  figure.classList.add('answer-media-failed')
  player.replaceWith(fallback)
}

function fillAnswerMedia(figure: HTMLElement) {
  // Any kind other than 'video', a missing one too, becomes an audio player.
  const player = document.createElement(figure.dataset.answerMediaKind === 'video' ? 'video' : 'audio')
  // The class name is how revokeAnswerFigureBlobs finds the player to pause it. With 'metadata',
  // the browser is asked for length and dimensions but not for the whole file.
  Object.assign(player, { className: 'answer-media-el', controls: true, preload: 'metadata' })
  player.toggleAttribute('playsinline', player instanceof HTMLVideoElement)
  player.onloadedmetadata = nudgeChatFollowSettle
  player.onerror = () => replaceAnswerMediaWithFallback(figure, player)
  // Set after the handlers. This URL is not an object URL, so it isn't noted on the figure and
  // needs no revoking.
  player.src = artifactMediaUrlForCurrentSession(pathOf(figure))
  figure.prepend(player)
}

// ---- From placeholder to figure, and back ------------------------------------------------------------------------

function fillNearFigures(entries: IntersectionObserverEntry[], observer: IntersectionObserver) {
  for (const { target: figure, isIntersecting } of entries) {
    // An observer also reports figures that are out of reach, first of all right after observe.
    // The filled mark covers a figure that was bound a second time: it must not get a second
    // player or leak a second object URL.
    if (!isIntersecting || !(figure instanceof HTMLElement) || figure.dataset.answerFigureFilled) continue
    observer.unobserve(figure)
    figure.dataset.answerFigureFilled = '1'
    // An img in the placeholder marks a picture; a figure without one gets a player.
    const image = figure.querySelector('img')
    if (image) void fillAnswerPicture(figure, image)
    else fillAnswerMedia(figure)
  }
}

/**
 * Works on elements that are not in the page yet: appendBlocks calls it on a loose slice, and the
 * observer follows the figures to where they are moved.
 */
export function bindAnswerMarkdownMedia(root: Element) {
  for (const figure of root.querySelectorAll(FIGURES)) {
    answerFigureObserver ??= new IntersectionObserver(fillNearFigures, { root: chatList, rootMargin: READ_AHEAD })
    answerFigureObserver.observe(figure)
  }
}

/** To be called before a container is emptied: that alone neither frees a picture nor stops a sound. */
export function revokeAnswerFigureBlobs(container: Element) {
  for (const figure of container.querySelectorAll<HTMLElement>(FIGURES)) {
    // Keeps a figure that was never reached from being filled after its removal.
    answerFigureObserver?.unobserve(figure)
    figure.querySelector<HTMLMediaElement>('.answer-media-el')?.pause()
    if (figure.dataset.artifactBlobUrl) URL.revokeObjectURL(figure.dataset.artifactBlobUrl)
    // Without this, a second call would revoke the same URL again. The filled mark stays, so a
    // figure that was let go is not filled anew by the observer; the container has to be
    // discarded.
    delete figure.dataset.artifactBlobUrl
  }
}

/** The strip under an answer with what its tools produced. One that shows the same files already is kept. */
export function attachAnswerFigures(bubble: Element, trace: readonly TraceEntry[]) {
  const { paths, hidden } = answerMediaPathsForTrace(trace)
  // Files a.png and b.png with 2 more hidden give "a.png|b.png#2". A change in order or in the
  // hidden count also makes a new strip.
  const signature = `${paths.join('|')}#${hidden}`
  const existing = bubble.querySelector<HTMLElement>(':scope > .msg-answer-figures')
  // Returning here keeps pictures that are loaded and a sound that is playing.
  if (existing?.dataset.figuresSig === signature) return
  if (existing) revokeAnswerFigureBlobs(existing)
  existing?.remove()
  // Comes after the removal, so an answer whose trace no longer yields files loses its old strip
  // as well.
  if (!paths.length) return

  const strip = elementOf(html`<div class="msg-answer-figures" data-figures-sig="${signature}">
    ${paths.map((path) => answerFigureHtml(path, lastPathSegment(path)))}
    ${hidden > 0 && html`<button type="button" class="msg-answer-figures-more">${t('chat_figures_more', hidden)}</button>`}
  </div>`)
  strip.querySelector('.msg-answer-figures-more')?.addEventListener('click', () => openSidePanel({ tab: 'files' }))
  bubble.append(strip)
  // The strip is built as placeholders; nothing is read until a figure comes near the view.
  bindAnswerMarkdownMedia(strip)
}
