/** A moment of a recorded meeting at which a card would have helped. */
export interface SurfaceableMoment {
  readonly id: string;
  /** When it can first be noticed, in milliseconds from the start of the meeting. */
  readonly onsetTsMs: number;
  /** When it is over. */
  readonly endTsMs: number;
  readonly description: string;
  readonly whyActionable: string;
  readonly importance: 'high' | 'medium' | 'low';
  readonly affectsUser: boolean;
}

/** The moments against which runs over a recording are scored. */
export interface OracleAnnotation {
  readonly meetingId: string;
  /** The model that chose the moments. */
  readonly oracleModel: string;
  readonly generatedAtIso: string;
  readonly moments: readonly SurfaceableMoment[];
}
