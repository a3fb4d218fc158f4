/** The address of the system settings for programs that may record the screen (macOS). */
export const SCREEN_RECORDING_PANE =
  'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture';
