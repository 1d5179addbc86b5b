#include "core-pch.h"

#include <QtGui>
#include <QtSvg>
#include <QtWidgets>
