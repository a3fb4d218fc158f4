import type { PlaceContext } from '../place.ts';
import type { Group } from '../ui.ts';

/** One page of the settings: a separate file, and a line in `places/settings.ts`. */
export interface SettingsPage {
  /** Its address is `#settings/id`. */
  readonly id: string;
  readonly name: string;
  groups(context: PlaceContext): readonly Group[];
}
