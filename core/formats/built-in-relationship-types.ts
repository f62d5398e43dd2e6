// The relationship types that every world starts with, as the very text that a fresh world's catalogue file gets.

/** Not a real time: the shipped text is the same for everybody. */
const SENTINEL_ISO = "2026-05-08T00:00:00.000Z";

/**
 * Kept as finished text, so the spacing, the key order and the header, which YAML reads as
 * comments, all reach the file as they stand here. The colours need their quotes: after a space, a
 * bare `#` would start a YAML comment and leave the value null. The quotes around the stamp keep
 * it a string where a YAML reader would otherwise resolve a timestamp. A type with an `inverse_id`
 * needs a partner that names it back, as `mentor` and `apprentice` do, so renaming one id means
 * changing both entries. A backtick or a dollar sign before a brace would need escaping in this
 * template literal.
 */
export const BUNDLED_RELATIONSHIP_TYPES_YAML = `# Built-in relationship-type definitions (relationships/types.yaml).
#
# This file is regenerated on first run from the definitions built into the
# application. To start over, launch the application with the switch
# --restore-pre-stage7-2a-relationship-types: it renames this folder to a
# timestamped backup, and the next relationship-types:list call re-fires the
# migration.
#
# Custom types ("custom: true") are preserved across re-fires.
# Built-in types ("custom: false") are overwritten with the
# shipped content.
generated_at: '${SENTINEL_ISO}'
types:
  - id: allied
    label: Allied
    default_score: 60
    colour: '#16a34a'
    line_style: solid
    category: political
    custom: false
  - id: at-war
    label: At war
    default_score: -80
    colour: '#dc2626'
    line_style: solid
    category: political
    custom: false
  - id: neutral
    label: Neutral
    default_score: 0
    colour: '#737373'
    line_style: solid
    category: political
    custom: false
  - id: trade-partner
    label: Trade partner
    default_score: 40
    colour: '#22c55e'
    line_style: solid
    category: organisational
    custom: false
  - id: enemy
    label: Enemy
    default_score: -70
    colour: '#b91c1c'
    line_style: solid
    category: political
    custom: false
  - id: rivalry
    label: Rivalry
    default_score: -40
    colour: '#ef4444'
    line_style: dashed
    category: personal
    custom: false
  - id: friendship
    label: Friendship
    default_score: 60
    colour: '#22c55e'
    line_style: dashed
    category: personal
    custom: false
  - id: lover
    label: Lover
    default_score: 80
    colour: '#15803d'
    line_style: dashed
    category: personal
    custom: false
  - id: mentor
    label: Mentor
    default_score: 50
    inverse_id: apprentice
    colour: '#16a34a'
    line_style: dashed
    category: personal
    custom: false
  - id: apprentice
    label: Apprentice
    default_score: 50
    inverse_id: mentor
    colour: '#16a34a'
    line_style: dashed
    category: personal
    custom: false
  - id: vassal
    label: Vassal
    default_score: 30
    inverse_id: overlord
    colour: '#d97706'
    line_style: solid
    category: political
    custom: false
  - id: overlord
    label: Overlord
    default_score: 30
    inverse_id: vassal
    colour: '#d97706'
    line_style: solid
    category: political
    custom: false
  - id: sworn-to
    label: Sworn to
    default_score: 50
    inverse_id: liege-of
    colour: '#15803d'
    line_style: solid
    category: political
    custom: false
  - id: liege-of
    label: Liege of
    default_score: 50
    inverse_id: sworn-to
    colour: '#15803d'
    line_style: solid
    category: political
    custom: false
`;
