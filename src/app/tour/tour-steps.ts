/**
 * Describes the steps of the welcome tour as plain data, which WelcomeTour draws and translates.
 * The order of the array is the order of the tour, and its length sets the last step, so an entry
 * can be added here without touching the component. Each file name must be unique, as it is also
 * the React key, and needs a picture per locale: '01-input' is requested as 01-input.jpg.
 */
export interface TourStep {
  /** Names the step's picture in public/onboarding. */
  file: string
  /** German source texts, as all below. */
  name: string
  /**
   * Heading of the step's page; the shorter name labels its button in the step list.
   */
  title: string
  body: string
  /**
   * Each tip is its own list key, so no two within a step may be equal.
   */
  tips: readonly string[]
}

/** The road from an idea to a published post. */
export const WELCOME_TOUR_STEPS: readonly TourStep[] = [
  {
    file: '01-input',
    name: 'Eingeben',
    title: 'Ein Feld für alles.',
    body: 'Füge einen TikTok-Link ein oder tippe eine Nische oder eigene Idee. Radarez erkennt, was du meinst.',
    tips: ['Link → Analyse', 'Nische → Viral-Radar, Idee → Erstellen'],
  },
  {
    file: '02-radar',
    name: 'Viral-Radar',
    title: 'Sieh, was gerade überdurchschnittlich läuft.',
    body: 'Die Zahl ×N zeigt, wie viel besser eine Slideshow lief als die übrigen Posts desselben Creators.',
    tips: ['Durchbrüche, Steigend, Versteckte Perlen', 'Nach Format, Hook und Slide-Zahl filtern'],
  },
  {
    file: '03-why',
    name: 'Warum es funktioniert',
    title: 'Verstehe den Aufbau, bevor du remixt.',
    body: 'Radarez zerlegt jede Vorlage in ihre Hook-Formel und die Aufgabe jeder Slide.',
    tips: ['Hook-Formel mit Platzhaltern', 'Jede Slide mit ihrer Rolle'],
  },
  {
    file: '04-version',
    name: 'Meine Version',
    title: 'Dein Thema, bewährte Struktur.',
    body: 'Remixe die Vorlage für deine Marke. Du bekommst zwei Varianten mit eigenen Texten und Bildern, direkt neben dem Original.',
    tips: ['Hook-Struktur und Rollen behalten', 'Zu nahe Slides werden markiert'],
  },
  {
    file: '05-publish',
    name: 'Veröffentlichen',
    title: 'Prüfen, dann posten.',
    body: 'Die Checkliste zeigt, was noch fehlt. Du wählst TikTok, Instagram oder YouTube und bestimmst selbst, wann gepostet wird.',
    tips: ['Vorschau pro Plattform', 'Sofort senden oder einplanen'],
  },
]
