export { BUILTIN_LAYOUTS, DEFAULT_SLIDE_HEIGHT, DEFAULT_SLIDE_WIDTH } from './layouts.ts';
export {
  generateSlideId,
  type Presentation,
  PresentationSchema,
  SCHEMA_VERSION,
  type Slide,
  type SlideElement,
  type SlideLayout,
  type SlideParagraph,
  type SlideRect,
  type SlideRun,
  type SlideTheme,
} from './presentation.ts';
export {
  emptyPresentation,
  marpToPresentation,
  readSlideContent,
  readSlideContentForEditing,
} from './readSlideContent.ts';
export { BUILTIN_THEMES, getDefaultTheme, themesForPrompt } from './themes.ts';
