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
  slidesText,
} from './readSlideContent.ts';
export { BUILTIN_THEMES, getDefaultTheme, THEME_MOODS, themesForPrompt } from './themes.ts';
export {
  addElement,
  addSlideAfter,
  applyTextFormat,
  changeTheme,
  createElement,
  deleteSlide,
  duplicateSlide,
  findSlideIndex,
  removeElement,
  reorderSlide,
  replaceSlide,
  setTextPlaintext,
  updateElementRect,
  updateElementStyle,
} from './slideEdits.ts';
export {
  baseSlideCss,
  cssText,
  DEFAULT_FONT_SIZE,
  elementStyle,
  fitScale,
  paragraphClass,
  paragraphStyle,
  runStyle,
  type SlideStyle,
  slideStyle,
  textboxClass,
  textDefaults,
  themeVariables,
} from './drawing.ts';
