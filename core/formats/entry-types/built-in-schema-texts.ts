// The built-in entry types as shipped, byte for byte. Worlds are compared with these texts, so a change of
// wording here needs the earlier text in `retired-shipped-versions.ts`, or unedited worlds count as edited.

const CHARACTER_YAML = `id: character
name: Character
plural_name: Characters
folder: characters
icon: '🧑'
sort_order: 10
description: People, gods, demigods, and other named beings.
custom: false
supports_relationships: true
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: species
    name: Species
    type: link_list
    target_type: species
  - id: cultures
    name: Cultures
    type: link_list
    target_type: culture
  - id: divinity
    name: Divinity
    type: choice
    options:
      - mortal
      - demigod
      - god
  - id: status
    name: Status
    type: choice
    options:
      - alive
      - deceased
      - unknown
      - missing
  - id: born
    name: Born
    type: date
  - id: died
    name: Died
    type: date
  - id: birthplace
    name: Birthplace
    type: link
    target_type: place
  - id: current_location
    name: Current location
    type: link
    target_type: place
  - id: pronouns
    name: Pronouns
    type: text
  - id: languages_known
    name: Languages known
    type: link_list
    target_type: language
  - id: factions
    name: Factions
    type: link_list
    target_type: faction
    hint: Legacy flat list. Faction memberships with roles live in faction_memberships (managed via the faction tree).
  - id: appearances
    name: Appearances in events
    type: link_list
    target_type: event
  - id: classes
    name: Classes
    type: classes
    hint: Class references with a level each. Remove this field if this world has no classes.
  - id: description
    name: Description
    type: long_text
    hint: 'Who they are, in a few paragraphs: how they look, what they want, what people say of them.'
`;

/**
 * The literal starts right behind the backtick and ends with a line break before the closing one,
 * so the text has no blank first line and does end in a newline. An editor that trims or reindents
 * it changes the bytes that worlds are compared with. The description hint is quoted because it
 * holds a colon followed by a space: unquoted, YAML would not read "paragraphs: how they look" as
 * plain text. parent_species points back at this same type, so a hierarchy is a chain of single
 * links from child to parent.
 */
const SPECIES_YAML = `id: species
name: Species
plural_name: Species
folder: species
icon: '🐾'
sort_order: 20
description: Biological / supernatural species and their hierarchies.
custom: false
supports_relationships: true
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: parent_species
    name: Parent species
    type: link
    target_type: species
    hint: The genus this species descends from.
  - id: abilities
    name: Innate abilities
    type: tags
  - id: cultures_associated
    name: Cultures associated
    type: link_list
    target_type: culture
  - id: notable_individuals
    name: Notable individuals
    type: link_list
    target_type: character
  - id: description
    name: Description
    type: long_text
    hint: 'What they are like, in a few paragraphs: how they look, how they live, what sets them apart.'
`;

/**
 * A target_type may name a type that stands further down the table: this third text points to
 * place, the fourth, and to language, the ninth. Checking targets while going through the table
 * once would therefore meet ids it does not know yet, so all ids must be gathered first. The
 * target is the id, "culture", and not the folder, "cultures". primary_species takes one link and
 * other_species a list, so whoever wants all species of a culture has to read both.
 */
const CULTURE_YAML = `id: culture
name: Culture
plural_name: Cultures
folder: cultures
icon: '◈'
sort_order: 30
description: Societies, ethnic groups, and their belief systems.
custom: false
supports_relationships: true
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: parent_culture
    name: Parent culture
    type: link
    target_type: culture
    hint: The culture this descends from.
  - id: primary_species
    name: Primary species
    type: link
    target_type: species
  - id: other_species
    name: Other species
    type: link_list
    target_type: species
  - id: region
    name: Region
    type: link
    target_type: place
  - id: primary_language
    name: Primary language
    type: link
    target_type: language
  - id: government
    name: Government
    type: text
  - id: religion
    name: Religion
    type: text
  - id: cultural_values
    name: Cultural values
    type: tags
  - id: notable_members
    name: Notable members
    type: link_list
    target_type: character
`;

/**
 * The field called type says what sort of place this is and is distinct from the entry's type,
 * which comes from its folder. A front matter key of that name survives reading and writing:
 * buildParsedEntry overrides only id and name, and serializeMarkdown drops only entry_type. So
 * places/harbour.md with "type: settlement" stays an entry of type place. parent_place points
 * upwards to one container, while places_of_note is a separate list, and nothing in this text ties
 * the two together.
 */
const PLACE_YAML = `id: place
name: Place
plural_name: Places
folder: places
icon: '📍'
sort_order: 40
description: Geographic locations from continents to single rooms.
custom: false
supports_relationships: true
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: type
    name: Type
    type: choice
    options:
      - continent
      - region
      - kingdom
      - settlement
      - landmark
      - building
      - realm
      - cosmic
      - other
  - id: parent_place
    name: Containing place
    type: link
    target_type: place
    hint: The geographic container this place sits inside.
  - id: coordinates
    name: Coordinates
    type: text
  - id: inhabitant_species
    name: Inhabitant species
    type: link_list
    target_type: species
  - id: inhabitant_cultures
    name: Inhabitant cultures
    type: link_list
    target_type: culture
  - id: notable_residents
    name: Notable residents
    type: link_list
    target_type: character
  - id: places_of_note
    name: Places of note
    type: link_list
    target_type: place
  - id: founded
    name: Founded
    type: date
  - id: destroyed
    name: Destroyed
    type: date
  - id: description
    name: Description
    type: long_text
    hint: 'What a visitor finds there, in a few paragraphs: how it looks, who lives there, what it is known for.'
`;

/**
 * The key supports_relationships is left out here, while character, species, culture, place and
 * faction set it to true. Writing it as false would still be a change of the text, even where a
 * reader takes both for the same. caster_type is free text and not a link, so it holds no
 * reference to a class entry, and renaming a class leaves the words here as they were.
 */
const SPELL_YAML = `id: spell
name: Spell
plural_name: Spells
folder: spells
icon: '✨'
sort_order: 50
description: Named magical effects, rituals, and incantations.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: effect
    name: Effect
    type: long_text
  - id: caster_type
    name: Caster type
    type: text
    hint: What kind of caster can use this spell (e.g. mage, priest, sorcerer).
`;

/**
 * Each option is one string with no separate label, so its spelling is the value itself: changing
 * "noble-house" to "Noble house" would leave entries that hold the old word with a value outside
 * the list. The field type follows the same rule as in place: it is the sort of faction, not the
 * type of the entry. leader is a single link and notable_members a list of its own, so a leader is
 * not a member by virtue of this schema.
 */
const FACTION_YAML = `id: faction
name: Faction
plural_name: Factions
folder: factions
icon: '⚔'
sort_order: 60
description: Political, social, religious, and military groups.
custom: false
supports_relationships: true
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: type
    name: Type
    type: choice
    options:
      - noble-house
      - clan
      - order
      - guild
      - empire
      - cult
      - mercenary-company
      - secret-society
      - kingdom
      - republic
      - state
      - government
      - council
      - military
      - religious-organisation
      - company
      - political-party
      - criminal-organisation
      - alliance
      - institution
      - other
  - id: founded
    name: Founded
    type: date
  - id: dissolved
    name: Dissolved
    type: date
  - id: culture
    name: Culture
    type: link
    target_type: culture
  - id: base_of_operations
    name: Base of operations
    type: link
    target_type: place
  - id: territory
    name: Territory
    type: link
    target_type: place
  - id: leader
    name: Leader
    type: link
    target_type: character
    hint: The faction tree's first-load auto-prompt offers this character as a member.
  - id: notable_members
    name: Notable members
    type: link_list
    target_type: character
  - id: allies
    name: Allies
    type: link_list
    target_type: faction
  - id: rivals
    name: Rivals
    type: link_list
    target_type: faction
  - id: ideology
    name: Ideology
    type: long_text
  - id: purpose
    name: Purpose
    type: long_text
  - id: notable_locations
    name: Notable locations
    type: link_list
    target_type: place
  - id: notable_artifacts
    name: Notable items
    type: link_list
    target_type: artifact
`;

/**
 * The id and the folder say artifact, while the name shown is Item. Other texts keep to the same
 * split: event has artifacts_present under the name "Items present", and quest has artifacts under
 * "Items". Links depend on the id, so the shown name can differ without touching any target_type,
 * but changing the id would break the links in faction, event, story-arc and quest. Double quotes
 * inside the unquoted hints, as in e.g. "str", are plain characters to YAML, because they do not
 * open the value.
 */
const ARTIFACT_YAML = `id: artifact
name: Item
plural_name: Items
folder: artifacts
icon: '🗝'
sort_order: 70
description: Notable objects, relics, weapons, and tools.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: type
    name: Type
    type: choice
    options:
      - weapon
      - armour
      - jewelry
      - relic
      - tool
      - vessel
      - book
      - other
  - id: materials
    name: Materials
    type: text
  - id: creator
    name: Creator
    type: link
    target_type: character
  - id: created
    name: Created
    type: date
  - id: destroyed
    name: Destroyed
    type: date
  - id: current_owner
    name: Current owner
    type: link
    target_type: character
  - id: current_location
    name: Current location
    type: link
    target_type: place
  - id: magical_effects
    name: Magical effects
    type: tags
  - id: value
    name: Value
    type: text
  - id: description
    name: Description
    type: long_text
    hint: 'What it is, in a few paragraphs: how it looks, what it does, where it comes from.'
  - id: proficiency_category
    name: Proficiency category
    type: text
    hint: Which proficiency a character needs to use this well, e.g. "Martial weapons". Read by the character's derived rolls. Optional.
  - id: roll_stat
    name: Roll stat
    type: text
    hint: The stable id of the character stat this item rolls with, e.g. "str". Optional.
  - id: damage
    name: Damage
    type: text
    hint: Free text shown beside the roll, e.g. "1d8 cut". Optional.
`;

/**
 * type is free text here, where place, faction and artifact offer a fixed choice, so code that
 * handles the field type across entry types cannot count on a list of options. location is one
 * link and places_involved a separate list. consequences points to further events, so following it
 * can lead through a chain of them, and whoever walks it must allow for one that comes back to
 * where it began.
 */
const EVENT_YAML = `id: event
name: Event
plural_name: Events
folder: events
icon: '⏱'
sort_order: 80
description: Battles, festivals, era transitions, and other dated occurrences.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: type
    name: Type
    type: text
    hint: Configured via event-types.json at the doverodiz root.
  - id: date_start
    name: Start date
    type: date
  - id: date_end
    name: End date
    type: date
  - id: location
    name: Location
    type: link
    target_type: place
  - id: places_involved
    name: Places involved
    type: link_list
    target_type: place
  - id: factions_involved
    name: Factions involved
    type: link_list
    target_type: faction
  - id: artifacts_present
    name: Items present
    type: link_list
    target_type: artifact
  - id: outcome
    name: Outcome
    type: long_text
  - id: casualties
    name: Casualties
    type: text
  - id: consequences
    name: Consequences
    type: link_list
    target_type: event
`;

/**
 * The sort_order of 90 is also that of asset, so the number alone does not put the two in order. A
 * stable sort over the table leaves language first, since it stands earlier there. The options of
 * status belong to this type alone: a language is living, dead or ceremonial, a character alive or
 * deceased, so a value of status means little without the entry's type. translator_enabled is the
 * one boolean field among these texts.
 */
const LANGUAGE_YAML = `id: language
name: Language
plural_name: Languages
folder: languages
icon: '🗣'
sort_order: 90
description: Spoken and written languages, including the translator-aware schema.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: speakers
    name: Speakers
    type: link_list
    target_type: culture
  - id: script
    name: Script
    type: text
  - id: status
    name: Status
    type: choice
    options:
      - living
      - dead
      - ceremonial
  - id: cultural_bias
    name: Cultural bias
    type: long_text
  - id: naming_rules
    name: Naming rules
    type: long_text
  - id: grammar_notes
    name: Grammar notes
    type: long_text
  - id: taboo_concepts
    name: Taboo concepts
    type: tags
  - id: source_inspirations
    name: Source inspirations
    type: tags
  - id: translator_enabled
    name: Translator enabled
    type: boolean
    hint: Languages without this flag never appear in the Translator UI.
`;

/**
 * Here id and folder differ by more than a plural: the type is "story-arc" and its folder
 * "storyArcs". With a map made from this pair, buildRelativePath turns the type and the id "fall"
 * into storyArcs/fall.md, so code must look the folder up and not derive it from the id. Links use
 * the id, hence "target_type: story-arc" in the last two fields. related_arcs is a list of arcs
 * beside this one, parent_arc a single link to the one above.
 */
const STORY_ARC_YAML = `id: story-arc
name: Story arc
plural_name: Story arcs
folder: storyArcs
icon: '📖'
sort_order: 100
description: Plot lines spanning multiple events, characters, and places.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: type
    name: Type
    type: choice
    options:
      - novel
      - short-story
      - game-scenario
      - campaign
      - film
      - series
      - other
  - id: status
    name: Status
    type: choice
    options:
      - planning
      - drafting
      - complete
      - abandoned
  - id: date_start
    name: Start date
    type: date
  - id: date_end
    name: End date
    type: date
  - id: synopsis
    name: Synopsis
    type: long_text
  - id: events_in_arc
    name: Events in arc
    type: link_list
    target_type: event
  - id: locations
    name: Locations
    type: link_list
    target_type: place
  - id: artifacts
    name: Items
    type: link_list
    target_type: artifact
  - id: factions
    name: Factions
    type: link_list
    target_type: faction
  - id: related_arcs
    name: Related arcs
    type: link_list
    target_type: story-arc
  - id: parent_arc
    name: Parent arc
    type: link
    target_type: story-arc
`;

/**
 * Only this text uses the keys required and default, so a change in how either is handled shows
 * itself here and in no other built-in type. file_path and filename are required, and license
 * falls back to "unknown", which is itself one of the options, as a default for a choice has to
 * be. The hint of source is in single quotes because it has a colon and a space inside and begins
 * with words that carry double quotes, which then need no escaping. There is no hero_image field,
 * unlike in most types.
 */
const ASSET_YAML = `id: asset
name: Asset
plural_name: Assets
folder: assets
icon: '🖼'
sort_order: 90
description: Any file you add to your world - pictures, audio, video, PDFs and documents - with its details, reusable anywhere via wiki-links.
custom: false
fields:
  - id: file_path
    name: File path
    type: text
    required: true
    hint: Where the file sits inside your world folder. Pictures and PDFs land under images/assets/, everything else under attachments/assets/. Filled in for you when you add the file.
  - id: filename
    name: Filename
    type: text
    required: true
    hint: Original filename. Auto-set on import.
  - id: kind
    name: Kind
    type: choice
    options:
      - image
      - vector
      - pdf
      - audio
      - video
      - document
      - other
    hint: What sort of file this is. Filled in for you when you add the file; left blank on older assets, where Tavro works it out from the file itself.
  - id: dimensions
    name: Dimensions
    type: text
    hint: Width x height, for pictures. Blank for everything else. Filled in for you when you add the file.
  - id: alt_text
    name: Alt text
    type: text
    hint: Accessibility description, read aloud by screen readers.
  - id: caption
    name: Caption
    type: long_text
    hint: Descriptive text shown alongside the asset in inline embeds.
  - id: source
    name: Source / attribution
    type: text
    hint: 'e.g. "Photo: Wikimedia Commons / Ana Reyes" or "AI image: Stable Diffusion 3.5" or "Original work."'
  - id: license
    name: License
    type: choice
    options:
      - CC0
      - CC-BY
      - CC-BY-SA
      - CC-BY-NC
      - proprietary
      - AI-output
      - unknown
    default: unknown
`;

/**
 * The tie between a quest and its arc is stated on this side only: story_arc links to one
 * story-arc, and that type has no field for quests. To find the quests of an arc, one has to go
 * through the quests. The three fields that end in _summary are long text, so they hold prose and
 * not the objectives, prerequisites or rewards as separate items. Code that needs those as data
 * cannot get it from these fields.
 */
const QUEST_YAML = `id: quest
name: Quest
plural_name: Quests
folder: quests
icon: '🗺'
sort_order: 110
description: A narrative goal a player or character pursues. Carries objectives, prerequisites, rewards, and a node-based dialogue / branching graph.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: status
    name: Status
    type: choice
    options:
      - not-started
      - available
      - in-progress
      - complete
      - failed
  - id: difficulty
    name: Difficulty
    type: choice
    options:
      - trivial
      - easy
      - medium
      - hard
      - epic
      - variable
  - id: description
    name: Description
    type: long_text
  - id: objectives_summary
    name: Objectives (summary)
    type: long_text
  - id: prerequisites_summary
    name: Prerequisites (summary)
    type: long_text
  - id: rewards_summary
    name: Rewards (summary)
    type: long_text
  - id: story_arc
    name: Story arc
    type: link
    target_type: story-arc
  - id: characters_involved
    name: Characters involved
    type: link_list
    target_type: character
  - id: locations
    name: Locations
    type: link_list
    target_type: place
  - id: factions
    name: Factions
    type: link_list
    target_type: faction
  - id: artifacts
    name: Items
    type: link_list
    target_type: artifact
`;

/**
 * speakers links to characters here, while the field of the same id in language links to cultures.
 * A field id is thus unique only within its own type, and code that looks up a field needs the
 * type as well. location and faction_context take one link each, so a scene has at most one place
 * and one faction, however many speak in it.
 */
const DIALOGUE_YAML = `id: dialogue
name: Dialogue
plural_name: Dialogues
folder: dialogues
icon: '💬'
sort_order: 120
description: A conversation or scene with one or more speakers. Carries scene-level metadata + a node-based branching graph of dialogue lines + choices.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: mood
    name: Mood
    type: text
  - id: location
    name: Location
    type: link
    target_type: place
  - id: faction_context
    name: Faction context
    type: link
    target_type: faction
  - id: speakers
    name: Speakers
    type: link_list
    target_type: character
  - id: description
    name: Description
    type: long_text
`;

/**
 * The empty list is written out on purpose of the parser: "fields: []" gives a list with nothing
 * in it, whereas a bare "fields:" would give null, and code that loops over the fields would fail
 * on it. This is the only built-in type without fields, so it is the one that shows whether a
 * change copes with none. The pins named in the description have no field in this schema.
 */
const MAP_YAML = `id: map
name: Map
plural_name: Maps
folder: maps
icon: '🧭'
sort_order: 140
description: A single-layer image-backed map with click-placed pins linking to doverodiz entries.
custom: false
fields: []
`;

/**
 * The sort_order of 105 puts this type between story-arc at 100 and quest at 110, with document at
 * 107 after it; the steps of ten leave room for such additions without renumbering, which would
 * change the other texts. The folder is again in camel case, "narrativePlanners", against a hyphen
 * in the id. The icon looks like that of quest but carries an additional invisible character that
 * selects the emoji form, so copying one over the other changes the bytes.
 */
const NARRATIVE_PLANNER_YAML = `id: narrative-planner
name: Narrative Planner
plural_name: Narrative Planners
folder: narrativePlanners
icon: '🗺️'
sort_order: 105
description: Pre-entry flowchart sketch for narrative structure. Map out beats and edges before committing to actual entries.
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: status
    name: Status
    type: choice
    options:
      - sketch
      - in-progress
      - committed
      - archived
  - id: summary
    name: Summary
    type: long_text
`;

/**
 * applies_to is the only link field in these texts without a target_type, and its hint says that
 * any type will do. Code that reads a target must therefore take a missing one as no restriction
 * and not as an error. The options of status begin with capitals, unlike those of status in other
 * types, so comparing with "enforced" in small letters would not match. The sort_order of 95 is
 * shared with class.
 */
const RULE_YAML = `id: rule
name: Rule
plural_name: Rules
folder: rules
icon: '⚖'
sort_order: 95
description: A world law or game mechanic - a constraint on the entities it governs. Reduce to prose or extend via the schema editor.
custom: false
fields:
  - id: maxim
    name: Maxim
    type: text
    hint: One line, as the law would be spoken. Optional.
  - id: applies_to
    name: Applies to
    type: link_list
    hint: The entries this rule governs (any type). Each linked entry lists this rule under its backlinks.
  - id: constraint
    name: Constraint
    type: long_text
    hint: What the rule requires or forbids. Wiki-links work here.
  - id: scope
    name: Scope
    type: long_text
    hint: Where or to whom the rule applies, in your own words.
  - id: consequence
    name: Consequence
    type: long_text
    hint: What happens when the rule is met or broken.
  - id: status
    name: Status
    type: choice
    options:
      - Proposed
      - Enforced
      - Repealed
    hint: Where the rule stands. Optional.
  - id: established
    name: Established
    type: text
    hint: When or how the rule was set. Optional.
  - id: authority
    name: Authority
    type: text
    hint: Who or what holds the rule. Optional.
  - id: severity
    name: Severity
    type: text
    hint: How binding the rule is. Optional.
`;

/**
 * Characters refer to this type through their field classes, whose own type is also called classes
 * and which keeps a level with each reference, so it is not a link_list and a search for
 * "target_type: class" finds nothing. The description and the last hint are quoted for the colon
 * inside them, while the hint of summary needs no quotes, as it has none. With the same sort_order
 * as rule, 95, this type comes second in a stable sort over the table.
 */
const CLASS_YAML = `id: class
name: Class
plural_name: Classes
folder: classes
icon: '⚔'
sort_order: 95
description: 'A reference a character can follow: which stats it should have, and what each level brings.'
custom: false
fields:
  - id: hero_image
    name: Hero image
    type: image_asset
    hint: Optional hero image displayed at the editor header and on browse cards.
  - id: summary
    name: One line
    type: text
    hint: Shown under the title, e.g. "Sworn to a hall, paid in rings."
  - id: description
    name: Description
    type: long_text
    hint: 'What it means to be one, in a few paragraphs: what they do, how they learn it, who they answer to.'
`;

/**
 * chapter_order is the one number field in these texts. As numbers, chapter 2 comes before chapter
 * 10; sorted as text, "10" would come first. It has a meaning only among documents with the same
 * part_of, which links to another document and not to a type for books. format and page_size have
 * no default key: their hints say what an unset value means, so code has to treat a missing format
 * as prose and a missing page_size as letter, without expecting the schema to fill them in.
 */
const DOCUMENT_YAML = `id: document
name: Document
plural_name: Documents
folder: documents
icon: '📝'
sort_order: 107
description: 'Long form writing: a chapter, a short story, a script or any other piece of prose, written with links to your world. Open it on the Rorazud Uzud to read and edit entries beside the text.'
custom: false
fields:
  - id: status
    name: Status
    type: choice
    options:
      - draft
      - revising
      - final
    hint: Where the writing stands. Optional.
  - id: summary
    name: Summary
    type: long_text
    hint: A line or two about what this piece is. Shown on the Documents list.
  - id: part_of
    name: Part of
    type: link
    target_type: document
    hint: The book or collection this is a chapter of, if any. Pick another document.
  - id: chapter_order
    name: Chapter order
    type: number
    hint: Where this chapter sits in its book. 1 comes first.
  - id: format
    name: Format
    type: choice
    options:
      - prose
      - screenplay
    hint: Prose, or a screenplay laid out as a script and kept as Fountain text. Unset means prose.
  - id: page_size
    name: Page size
    type: choice
    options:
      - letter
      - a4
    hint: A screenplay's page, for its page count and export. Unset means US Letter, the industry's page.
`;

/** In the order in which every pass visits the types, which is not their `sort_order`. */
export const BUILT_IN_SCHEMA_TEXTS: readonly (readonly [id: string, yaml: string])[] = [
  ["character", CHARACTER_YAML],
  ["species", SPECIES_YAML],
  ["culture", CULTURE_YAML],
  ["place", PLACE_YAML],
  ["spell", SPELL_YAML],
  ["faction", FACTION_YAML],
  ["artifact", ARTIFACT_YAML],
  ["event", EVENT_YAML],
  ["language", LANGUAGE_YAML],
  ["story-arc", STORY_ARC_YAML],
  ["asset", ASSET_YAML],
  ["quest", QUEST_YAML],
  ["dialogue", DIALOGUE_YAML],
  ["map", MAP_YAML],
  ["narrative-planner", NARRATIVE_PLANNER_YAML],
  ["rule", RULE_YAML],
  ["class", CLASS_YAML],
  ["document", DOCUMENT_YAML],
];
