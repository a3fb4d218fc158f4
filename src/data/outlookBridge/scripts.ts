/**
 * The AppleScripts that read the calendar from the Outlook client. They can only be tested on a Mac
 * with the classic Outlook, so make any changes on one.
 *
 * They print fields, each ended by U+001F, in records, each ended by U+001E. Calendar text contains
 * neither. The last field of a record ends with the record.
 */
export const UNIT_SEP = '\u001F';
export const RECORD_SEP = '\u001E';

/**
 * Put before every script. The handlers are outside the client's own terms, some of which they share.
 */
const COMMON = `
property unitSep : character id 31
property recordSep : character id 30

on fieldsOf(values)
  set joined to ""
  repeat with aValue in values
    set joined to joined & (contents of aValue as text) & unitSep
  end repeat
  return joined
end fieldsOf

on dayFields(moment)
  return fieldsOf({year of moment, (month of moment) as integer, day of moment})
end dayFields

on clockFields(moment)
  return fieldsOf({hours of moment, minutes of moment, seconds of moment})
end clockFields

on textOf(value)
  if value is missing value then return ""
  return value as text
end textOf

on flagOf(value)
  if value is true then return "1"
  return "0"
end flagOf
`;

/**
 * Prints one record of 16 fields for each event that starts within these days, counted from today's
 * midnight.
 */
export function buildListScript(startOffsetDays: number, endOffsetDays: number): string {
  return `${COMMON}
set midnight to current date
set time of midnight to 0
set lowerBound to midnight + (${Math.trunc(startOffsetDays)} * days)
set upperBound to midnight + (${Math.trunc(endOffsetDays)} * days)
set output to ""
tell application "Microsoft Outlook"
  set foundEvents to every calendar event whose start time >= lowerBound and start time < upperBound
  repeat with anEvent in foundEvents
    try
      set eventId to (id of anEvent) as text
      set startsAt to start time of anEvent
      set endsAt to end time of anEvent
      set eventSubject to ""
      try
        set eventSubject to my textOf(subject of anEvent)
      end try
      set eventBody to ""
      try
        set eventBody to my textOf(plain text content of anEvent)
      end try
      set isAllDay to "0"
      try
        set isAllDay to my flagOf(all day flag of anEvent)
      end try
      set eventTimes to my dayFields(startsAt) & my clockFields(startsAt) & my dayFields(endsAt) & my clockFields(endsAt)
      set output to output & eventId & unitSep & eventSubject & unitSep & eventTimes & isAllDay & unitSep & eventBody & recordSep
    end try
  end repeat
end tell
return output`;
}

/** Prints one record of 27 fields for each recurring series, whatever its dates. */
export function buildMastersScript(): string {
  return `${COMMON}
set output to ""
tell application "Microsoft Outlook"
  set foundMasters to every calendar event whose is recurring is true and is occurrence is false
  repeat with aMaster in foundMasters
    try
      set masterId to (id of aMaster) as text
      set startsAt to start time of aMaster
      set endsAt to end time of aMaster
      set seriesRule to recurrence of aMaster
      set ruleKind to (recurrence type of seriesRule) as text
      set ruleInterval to (occurrence interval of seriesRule) as text
      set ruleStart to start date of seriesRule
      set masterSubject to ""
      try
        set masterSubject to my textOf(subject of aMaster)
      end try
      set masterBody to ""
      try
        set masterBody to my textOf(plain text content of aMaster)
      end try
      set isAllDay to "0"
      try
        set isAllDay to my flagOf(all day flag of aMaster)
      end try
      set weekdayFlags to {"0", "0", "0", "0", "0", "0", "0"}
      try
        set ruleDays to days of week of seriesRule
        set item 1 of weekdayFlags to my flagOf(sunday of ruleDays)
        set item 2 of weekdayFlags to my flagOf(monday of ruleDays)
        set item 3 of weekdayFlags to my flagOf(tuesday of ruleDays)
        set item 4 of weekdayFlags to my flagOf(wednesday of ruleDays)
        set item 5 of weekdayFlags to my flagOf(thursday of ruleDays)
        set item 6 of weekdayFlags to my flagOf(friday of ruleDays)
        set item 7 of weekdayFlags to my flagOf(saturday of ruleDays)
      end try
      set ruleDayOfMonth to "0"
      try
        set ruleDayOfMonth to (day of month of seriesRule) as text
      end try
      set ruleOrdinal to "0"
      try
        set ruleOrdinal to (ordinal of seriesRule) as text
      end try
      set ruleMonth to "0"
      try
        set ruleMonth to ((month number of seriesRule) as integer) as text
      end try
      set endFields to my fieldsOf({"none", "0", "0", "0", "0"})
      try
        set ruleEnd to end date of seriesRule
        set endKind to (end type of ruleEnd) as text
        if endKind is "end numbered type" then
          set endFields to my fieldsOf({"count", (data of ruleEnd) as text, "0", "0", "0"})
        else if endKind is "end date type" then
          set endFields to my fieldsOf({"date", "0"}) & my dayFields(data of ruleEnd)
        end if
      end try
      set clockPart to my fieldsOf({hours of startsAt, minutes of startsAt, ((endsAt - startsAt) / 60) as integer})
      set ruleFields to my fieldsOf({ruleKind, ruleInterval}) & my dayFields(ruleStart) & my fieldsOf(weekdayFlags) & my fieldsOf({ruleDayOfMonth, ruleOrdinal, ruleMonth}) & endFields
      set output to output & masterId & unitSep & masterSubject & unitSep & isAllDay & unitSep & clockPart & ruleFields & masterBody & recordSep
    end try
  end repeat
end tell
return output`;
}

/** Prints the names of an event's attendees, required ones first. */
export function buildAttendeesScript(eventId: string): string {
  return `${COMMON}
set output to ""
${withEvent(eventId)}
  repeat with anAttendee in (required attendees of theEvent)
    try
      set output to output & my textOf(name of (email address of anAttendee)) & unitSep
    end try
  end repeat
  repeat with anAttendee in (optional attendees of theEvent)
    try
      set output to output & my textOf(name of (email address of anAttendee)) & unitSep
    end try
  end repeat
end tell
return output`;
}

/** Prints the organiser's address, which is all that the client knows about them. */
export function buildOrganizerScript(eventId: string): string {
  return `${withEvent(eventId)}
  return (organizer of theEvent) as text
end tell`;
}

function withEvent(eventId: string): string {
  return `set lookupId to "${literal(attendeeLookupId(eventId))}"
try
  set lookupId to lookupId as integer
end try
tell application "Microsoft Outlook"
  set theEvent to first calendar event whose id is lookupId`;
}

/**
 * Returns the id by which the client finds an event. For a calculated occurrence, that is the id of its
 * series.
 */
export function attendeeLookupId(eventId: string): string {
  return eventId.split('::')[0] ?? '';
}

/** Escapes a string for use between the quotes of an AppleScript string. */
function literal(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('"', '\\"');
}
