import type { ScreenReader } from './screenReader.ts';

const PIXEL_PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAACXBIWXMAAAPoAAAD6AG1e1JrAAAADElEQVQI12NQUNIAAADQAGscxf+GAAAAAElFTkSuQmCC';
const PIXEL_JPEG =
  '/9j/2wBDABALDA4MChAODQ4SERATGCgaGBYWGDEjJR0oOjM9PDkzODdASFxOQERXRTc4UG1RV19iZ2hnPk1xeXBkeFxlZ2P/wAALCAABAAEBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAABv/EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AIP/Z';

/** What test mode sees instead of the real screen. */
export const SAMPLE_SCREEN: ScreenReader = {
  listSources: async () => [
    { id: 'screen:1', name: 'Screen 1', thumbnail: PIXEL_PNG },
    { id: 'window:1234', name: 'Microsoft Teams', thumbnail: PIXEL_PNG },
    { id: 'window:5678', name: 'Zoom Meeting', thumbnail: PIXEL_PNG },
  ],
  captureScreenshot: async () => `data:image/jpeg;base64,${PIXEL_JPEG}`,
  captureCurrentScreen: async () => `data:image/jpeg;base64,${PIXEL_JPEG}`,
  captureFrame: async () => ({ base64: PIXEL_JPEG, mediaType: 'image/jpeg' }),
};
