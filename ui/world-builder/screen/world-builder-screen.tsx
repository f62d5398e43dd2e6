/*
 * Shows one of three views by the route: an entry to develop, a session to continue, or the start
 * page. Sessions from the store are first checked against the snapshot: one that touches a hidden
 * entry is dropped whole, and the others lose the AI runs that may have read more than is shown
 * now. The unfiltered map stays at hand, so that a hidden session can be told from a missing one.
 */
import { useEffect, useMemo, useState } from "react";
import { useSearchParams } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Page } from "../../widgets/page.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { parseWorldBuilderRoute, WORLD_BUILDER_ROUTE } from "../route.ts";
import type { WorldBuilderSession } from "../session/session.ts";
import { useSessionsStore } from "../session/sessions-store.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import { DevelopView } from "./develop-view.tsx";
import { SessionView } from "./session-view.tsx";
import { StartView } from "./start-view.tsx";
import { useSurroundings } from "./use-surroundings.ts";

export function WorldBuilder() {
  // The path as key makes the inner component anew when another world opens, so its state and what
  // it fetched once do not carry over.
  return <InWorld key={useWorldStore((world) => world.path)} />;
}

/** A session holds names and answers in its own words, so one about a hidden entry is hidden whole. */
function touchesHidden({ threads, ai }: WorldBuilderSession, { isHidden }: WorldBuilderSnapshot): boolean {
  return (
    threads.some(({ subject }) => subject.kind === "entry" && isHidden(subject)) ||
    ai.some(({ suggestions }) => suggestions.some(({ entries }) => entries.some(isHidden)))
  );
}

/** A model's questions may tell all that it read, by whatever name they call it. */
function withoutSecretRuns(
  session: WorldBuilderSession,
  snapshot: WorldBuilderSnapshot,
): WorldBuilderSession {
  const ai = session.ai.filter((run) => !snapshot.mayHaveReadMore(run.spoilerThreshold));
  // The same object comes back when no run is dropped. `isHeldBack` below compares identity, so a
  // copy made every time would mark every session as held back.
  return ai.length === session.ai.length ? session : { ...session, ai };
}

function InWorld() {
  const route = parseWorldBuilderRoute(useSearchParams()[0]);
  const { around, packNotes } = useSurroundings();
  const { held, problems, error, refresh } = useSessionsStore();
  const [isRead, setIsRead] = useState(false);
  useEffect(() => void refresh().then(() => setIsRead(true)), [refresh]);
  const sessions = useMemo(
    () =>
      [...held.values()]
        .map(({ session }) => session)
        .filter((session) => !touchesHidden(session, around.snapshot))
        .map((session) => withoutSecretRuns(session, around.snapshot)),
    [held, around],
  );
  // Until the first read is through, a session that exists would look as if its file were gone.
  if (!isRead) {
    return (
      <Page>
        <Skeleton />
      </Page>
    );
  }

  if (route.mode === "develop")
    return <DevelopView address={route.entry} around={around} sessions={sessions} />;
  if (route.mode === "continue") {
    // Searched among the filtered sessions, so a link straight to a hidden one does not open it.
    const session = sessions.find(({ id }) => id === route.session);
    if (session)
      return (
        <SessionView
          key={session.id}
          session={session}
          sessions={sessions}
          around={around}
          isHeldBack={session !== held.get(session.id)?.session}
        />
      );
    // Held by the store but not in the filtered list means that the filter dropped it. Otherwise
    // reading failed or there is no such session.
    const why = held.has(route.session)
      ? "It is about an entry that the spoiler filter hides."
      : (error ?? "Its file is gone, or cannot be read.");
    return (
      <Page>
        <EmptyState
          icon="compass"
          title="This session cannot be shown"
          body={
            <>
              {why} <a href={`#${WORLD_BUILDER_ROUTE}`}>Back to World Builder</a>
            </>
          }
        />
      </Page>
    );
  }
  // With 5 held and 3 left after filtering, this is 2. A session that only lost some AI runs is
  // still in the list and is not counted.
  const hidden = held.size - sessions.length;
  const notes = [
    ...packNotes,
    ...(error ? [`Your earlier sessions could not be read: ${error}`] : []),
    ...problems.map(({ file, message }) => `${file}: ${message}.`),
    ...(hidden > 0 ? [`The spoiler filter hides ${counted(hidden, "session")}.`] : []),
  ];
  return (
    <StartView around={around} sessions={sessions}>
      {notes.length > 0 && (
        <SeverityNotice severity="info">
          {notes.map((note, place) => (
            <p key={place}>{note}</p>
          ))}
        </SeverityNotice>
      )}
    </StartView>
  );
}
