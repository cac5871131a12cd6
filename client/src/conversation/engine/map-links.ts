/*
 * Builds links that open a place in three map services. `hasPosition` decides for all three at
 * once whether they get the point or a search for the title.
 */
import type { LocationPayload } from "../shared/message.ts"

interface MapLink {
  id: "yandex" | "google" | "osm"
  label: string
  href: string
}

/**
 * Zero is a valid coordinate, so a test for truthiness won't do.
 */
export const hasPosition = ({ lat, lon }: Pick<LocationPayload, "lat" | "lon">) =>
  Number.isFinite(lat) && Number.isFinite(lon)

/** The place in the map services: the point, or without one a search for its name. */
export function mapLinks({ lat, lon, title = "" }: LocationPayload): MapLink[] {
  const place = encodeURIComponent(title)
  const at = hasPosition({ lat, lon })
  // Yandex takes the longitude first, the others the latitude: 55.7 and 37.6 become `pt=37.6,55.7`
  // but `query=55.7,37.6`.
  return [
    {
      id: "yandex",
      label: "Яндекс Карты",
      href: `https://yandex.ru/maps/?${at ? `pt=${lon},${lat}&z=16&l=map` : `text=${place}`}`,
    },
    {
      id: "google",
      label: "Google Maps",
      href: `https://www.google.com/maps/search/?api=1&query=${at ? `${lat},${lon}` : place}`,
    },
    {
      id: "osm",
      label: "OpenStreetMap",
      href: `https://www.openstreetmap.org/${at ? `?mlat=${lat}&mlon=${lon}#map=16/${lat}/${lon}` : `search?query=${place}`}`,
    },
  ]
}
